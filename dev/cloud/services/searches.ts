// What the agent's tools look up: statutes, web pages, the user's knowledge bases and skills, and judgments. The finds are
// numbered in the text for the model, in the order of the citations.
import { textOrEmpty } from '../../../src/services/dsh/text.ts';
import type { Account } from '../accounts.ts';
import { bestMatches } from '../library/find.ts';
import { JUDGMENTS } from '../library/judgments.ts';
import { KNOWLEDGE_BASES, SKILLS } from '../library/ownTexts.ts';
import { findArticles } from '../library/statutes.ts';
import { WEB_PAGES } from '../library/webPages.ts';
import { plainJson, type Reply, type Subject } from '../service.ts';

/**
 * Limits the finds of the three searches among the tools. Answers report it as `top_k` even when
 * fewer were found.
 */
const TOP_K = 5;
const TOOLS = '/morvelin/api/bank/agents/dsh-tools';

export const searches: Subject = {
  token: 'bare',
  services: {
    [`POST ${TOOLS}/legal-retrieval`]: ({ body }) =>
      found(
        findArticles(textOrEmpty(body.query), TOP_K).map(({ title, text }) => ({
          document_title: title,
          chunk_text: text,
          category: '法律',
          effective_status: '现行有效',
        })),
      ),

    [`POST ${TOOLS}/web-search`]: ({ body }) =>
      found(
        bestMatches(textOrEmpty(body.query), WEB_PAGES, TOP_K).map(({ title, text, url, publishDate }) => ({
          document_title: title,
          chunk_text: text,
          publish_date: publishDate,
          source_url: url,
        })),
      ),

    [`POST ${TOOLS}/kb-search`]({ account, body }) {
      // The search is among the account's own bases, so the id of another user's base gets the
      // same 404 as an unknown id.
      const base = knowledgeBasesOf(account).find(({ id }) => id === body.knowledge_base_id);
      if (!base) return failed(404, 'dsh_kb_unavailable');
      const documents = bestMatches(textOrEmpty(body.query), base.documents, TOP_K);
      return found(
        documents.map(({ title, text }) => ({
          document_title: title,
          chunk_text: text,
          category: base.name,
        })),
      );
    },

    [`POST ${TOOLS}/skill-load`]({ account, body }) {
      // A user without an entry in `SKILLS` gets the 404 too, by way of the `?.`.
      const skill = SKILLS[account.userId]?.find(({ skill_id }) => skill_id === body.skill_id);
      return skill ? plainJson({ status: 'ok', skill }) : failed(404, 'SKILL_NOT_FOUND');
    },
  },
};

export const judgments: Subject = {
  token: 'bearer',
  services: {
    'POST /datacenter/data-center/api/v1/cases/search'({ body }) {
      const keyword = textOrEmpty(body.keyword);
      // Pages count from 1: page 3 with a size of 10 starts at index 20 and ends before 30.
      const start = (Number(body.page) - 1) * Number(body.page_size);
      // An empty criterion fits each judgment, since a string includes the empty string. Dates are
      // compared as text, which works as long as they are written year first with a fixed width;
      // without an end date, '9999' sorts after the usual years.
      const fitting = JUDGMENTS.filter(
        (judgment) =>
          contains(judgment.case_no, body.case_no) &&
          contains(judgment.court, body.court) &&
          contains(judgment.case_type, body.case_type) &&
          contains(judgment.document_type, body.document_type) &&
          judgment.judgment_date >= textOrEmpty(body.judgment_date_start) &&
          judgment.judgment_date <= (textOrEmpty(body.judgment_date_end) || '9999'),
      );
      // Without a keyword the order of the library stays. With one, the limit is the full number
      // of fitting judgments, so that ranking doesn't cut the list before the page is taken from
      // it.
      const cases = keyword === '' ? fitting : bestMatches(keyword, fitting, fitting.length);
      return plainJson({ total: cases.length, cases: cases.slice(start, start + Number(body.page_size)) });
    },
  },
};

/** For the page, where the user chooses among them. */
export const knowledgeBases: Subject = {
  token: 'bearer',
  services: {
    'GET /morvelin/api/knowledge-bases': ({ account }) =>
      knowledgeBasesOf(account).map(({ id, name }) => ({ id, name })),
  },
};

/**
 * `found` needs the two named members for its text; further members differ by tool and must be
 * strings.
 */
interface Find {
  readonly document_title: string;
  readonly chunk_text: string;
  readonly [member: string]: string;
}

function found(citations: readonly Find[]): Reply {
  // The numbers start at 1, so "[2]" in the text stands for `citations[1]`. Both must keep the
  // same order.
  const texts = citations.map(
    ({ document_title, chunk_text }, index) => `[${index + 1}] ${document_title}\n${chunk_text}`,
  );
  return plainJson({ context_text: texts.join('\n\n'), citations, top_k: TOP_K });
}

/**
 * The tools report errors as `{ error: { code } }`, not in the envelope that `refusal` uses.
 */
function failed(status: number, code: string): Reply {
  return plainJson({ error: { code } }, status);
}

/**
 * A user without an entry gets an empty list, so callers can search and map it without a check.
 */
function knowledgeBasesOf({ userId }: Account) {
  return KNOWLEDGE_BASES[userId] ?? [];
}

function contains(text: string, part: unknown): boolean {
  return text.includes(textOrEmpty(part));
}
