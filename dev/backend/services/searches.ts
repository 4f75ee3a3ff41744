// Services for searches: statutes, web pages, judgments, and the user's knowledge bases and skills.
import { textOrEmpty } from '#shared/simpleValues.ts';
import type { Account } from '../accounts.ts';
import { bestMatches } from '../library/find.ts';
import { JUDGMENTS } from '../library/judgments.ts';
import { KNOWLEDGE_BASES_BY_USER, SKILLS_BY_USER } from '../library/knowledgeAndSkills.ts';
import { findArticles } from '../library/statutes.ts';
import { WEB_PAGES } from '../library/webPages.ts';
import { plainJson, type Reply, type ServiceGroup } from '../service.ts';

/**
 * Limits the three text searches below, and is reported to the caller as top_k. The search for
 * judgments has its own paging instead.
 */
const TOP_K = 5;
const TOOLS_PATH = '/morvelin/api/bank/agents/dsh-tools';

export const searches: ServiceGroup = {
  token: 'bare',
  services: {
    // Category and status are the same for every article; only title and text come from the
    // library.
    [`POST ${TOOLS_PATH}/legal-retrieval`]: ({ body }) =>
      searchReply(
        findArticles(textOrEmpty(body.query), TOP_K).map(({ title, text }) => ({
          document_title: title,
          chunk_text: text,
          category: '法律',
          effective_status: '现行有效',
        })),
      ),

    [`POST ${TOOLS_PATH}/web-search`]: ({ body }) =>
      searchReply(
        bestMatches(textOrEmpty(body.query), WEB_PAGES, TOP_K).map(({ title, text, url, publishDate }) => ({
          document_title: title,
          chunk_text: text,
          publish_date: publishDate,
          source_url: url,
        })),
      ),

    [`POST ${TOOLS_PATH}/kb-search`]({ account, body }) {
      // Looks only among the bases of the calling account, so the id of another user's base gives
      // the same 404 as an unknown id.
      const knowledgeBase = knowledgeBasesOf(account).find(({ id }) => id === body.knowledge_base_id);
      if (!knowledgeBase) return errorReply(404, 'dsh_kb_unavailable');
      const documents = bestMatches(textOrEmpty(body.query), knowledgeBase.documents, TOP_K);
      return searchReply(
        documents.map(({ title, text }) => ({
          document_title: title,
          chunk_text: text,
          category: knowledgeBase.name,
        })),
      );
    },

    [`POST ${TOOLS_PATH}/skill-load`]({ account, body }) {
      // An account without any entry for skills ends in the same 404 as an unknown skill id.
      const skill = SKILLS_BY_USER[account.userId]?.find(({ skill_id }) => skill_id === body.skill_id);
      return skill ? plainJson({ status: 'ok', skill }) : errorReply(404, 'SKILL_NOT_FOUND');
    },
  },
};

export const judgments: ServiceGroup = {
  token: 'bearer',
  services: {
    'POST /datacenter/data-center/api/v1/cases/search'({ body }) {
      const keyword = textOrEmpty(body.keyword);
      // Pages count from 1: page 3 with a page size of 10 starts at index 20.
      const start = (Number(body.page) - 1) * Number(body.page_size);
      // All conditions must hold, and an empty one excludes nothing. Dates are compared as text,
      // which needs the year first and padded parts. Without an end date the bound is "9999", and
      // "2023-05-01" sorts before that.
      const matching = JUDGMENTS.filter(
        (judgment) =>
          contains(judgment.case_no, body.case_no) &&
          contains(judgment.court, body.court) &&
          contains(judgment.case_type, body.case_type) &&
          contains(judgment.document_type, body.document_type) &&
          judgment.judgment_date >= textOrEmpty(body.judgment_date_start) &&
          judgment.judgment_date <= (textOrEmpty(body.judgment_date_end) || '9999'),
      );
      // Without a keyword the order of the library is kept. With one, the limit is the number of
      // filtered judgments, so the limit itself cuts nothing off before paging.
      const cases = keyword === '' ? matching : bestMatches(keyword, matching, matching.length);
      // The total is taken before slicing, so it counts the matches on all pages. A page past the
      // end gives an empty list.
      return plainJson({ total: cases.length, cases: cases.slice(start, start + Number(body.page_size)) });
    },
  },
};

/** Lists the knowledge bases for the page, where the user chooses those that the agent may search. */
export const knowledgeBases: ServiceGroup = {
  token: 'bearer',
  services: {
    'GET /morvelin/api/knowledge-bases': ({ account }) =>
      knowledgeBasesOf(account).map(({ id, name }) => ({ id, name })),
  },
};

interface SearchResult {
  readonly document_title: string;
  readonly chunk_text: string;
  /**
   * Lets each search add its own fields, such as category or source_url, as long as they are
   * strings.
   */
  readonly [member: string]: string;
}

/**
 * Returns the results as a list, and as a text for the model. The numbers in the text follow the order of `citations`.
 */
function searchReply(citations: readonly SearchResult[]): Reply {
  // The second result with title T and text X becomes "[2] T", then X on the next line. A
  // reordering of the citations after this point would make the numbers refer to the wrong
  // sources.
  const texts = citations.map(
    ({ document_title, chunk_text }, index) => `[${index + 1}] ${document_title}\n${chunk_text}`,
  );
  // Here top_k is the limit, not the number of results found: two citations still come with 5.
  return plainJson({ context_text: texts.join('\n\n'), citations, top_k: TOP_K });
}

/**
 * Used here in place of the errorReply of service.ts that other groups import: the code sits
 * inside an `error` object.
 */
function errorReply(status: number, code: string): Reply {
  return plainJson({ error: { code } }, status);
}

function knowledgeBasesOf({ userId }: Account) {
  // An account without an entry has an empty list, so callers can search or map it without a
  // check.
  return KNOWLEDGE_BASES_BY_USER[userId] ?? [];
}

function contains(text: string, part: unknown): boolean {
  // Every text includes the empty string, so a filter that the caller left out matches every
  // judgment.
  return text.includes(textOrEmpty(part));
}
