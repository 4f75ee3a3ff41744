// Finds the draft that a save belongs to. Each set of parties has its own draft, and so has each client of one case who
// signs a form of his own. If it is unclear which draft is meant, the model is asked, so that one client's values don't
// overwrite another's.
import { createNamePattern } from '#shared/nameSpellings.ts';
import type { ElementFieldView, ElementValues } from '../elementIndictment/completion.ts';
import {
  areSameNames,
  canBeSameCase,
  namesIn,
  normalizePartyName,
  partiesIn,
  signaturesIn,
} from '../elementIndictment/parties.ts';
import { redactSensitiveContent } from '../resourceContext/index.ts';
import type { ReadingMaterial } from './materialTexts.ts';
import { arePartiesUnclear, type DraftState, type ElementDraft } from './pleadingDrafts.ts';

/** The model gives this answer if the values belong to a new case, which has no draft yet. */
const ANOTHER_CASE = '另起';

/**
 * Returns the draft to change (null to start a new one), or a question for the model. `answer` is the reply to an
 * earlier question, normalized with `normalizePartyName`; empty if there is none.
 */
export function findDraft(
  fields: readonly ElementFieldView[],
  draftState: DraftState,
  givenValues: Readonly<Record<string, unknown>>,
  answer: string,
): { readonly draft: ElementDraft | null } | { readonly question: string } {
  const { drafts } = draftState;
  const [last] = drafts;
  if (!last) return { draft: null };
  const names = namesIn(fields, givenValues);
  const matchingDraft = drafts.find(({ values }) => areSameNames(namesIn(fields, values), names));
  if (matchingDraft) return { draft: matchingDraft };
  // Some models repeat their answer in every later save, even for the next client. So a repeated answer counts only if
  // the parties fit the draft.
  if (answer === '' || answer === draftState.answer) {
    // 另起 has already started a new draft. If the model repeats this answer, it names no draft.
    const isNamed = answer !== '' && answer !== ANOTHER_CASE;
    const [fitting, ...others] = drafts.filter(({ values }) => canBeSameCase(namesIn(fields, values), names));
    // If all names of a signed draft are given except the signature, another client of this case may be about to sign.
    const isOnlySignatureMissing = areSameNames(partiesIn(fields, last.values), names);
    const isOnlyMatch = others.length === 0 && !isOnlySignatureMissing;
    const isClear = !arePartiesUnclear(draftState) && fitting === last && (isNamed || isOnlyMatch);
    if (isClear) return { draft: last };
  } else {
    const namedDraft = drafts.find(
      ({ values }) => normalizePartyName(describeNames(fields, values)) === answer,
    );
    if (namedDraft || answer === ANOTHER_CASE) return { draft: namedDraft ?? null };
  }
  return { question: buildAmbiguousDraftMessage(fields, draftState) };
}

/** Returns the draft whose parties are all named in the files. Null if there is no such draft, or more than one. */
export function findDraftForMaterials(
  fields: readonly ElementFieldView[],
  drafts: readonly ElementDraft[],
  materials: readonly ReadingMaterial[],
): ElementDraft | null {
  const isMentionedInMaterials = (name: string) =>
    materials.some(({ text }) => createNamePattern(name).test(text));
  const [named, ...others] = drafts.filter(({ values }) => {
    const names = [...partiesIn(fields, values).values()];
    return names.length > 0 && names.every(isMentionedInMaterials);
  });
  return named && others.length === 0 ? named : null;
}

/**
 * Returns the names in a draft as one text, such as 张三、李四、远山公司，签名：李四. The drafts of two clients of one case may
 * differ only by the signature.
 */
export function describeNames(fields: readonly ElementFieldView[], values: ElementValues): string {
  const parties = partiesIn(fields, values);
  const signatures = [...signaturesIn(fields, values)].filter(([id]) => !parties.has(id));
  const signers = signatures.map(([, name]) => name).join('、');
  const names = [...parties.values()].join('、') + (signers && `，签名：${signers}`);
  return redactSensitiveContent(names).text || '当事人未填写';
}

/** Asks the model, not the user, to which draft the values belong. */
function buildAmbiguousDraftMessage(
  fields: readonly ElementFieldView[],
  { drafts, hasNews }: DraftState,
): string {
  const otherReason = drafts.length > 1 ? '草稿不止一份' : '当事人或签名与草稿不同';
  const reason = hasNews ? '读取了新的材料' : otherReason;
  const titles = new Set(drafts.map(({ values }) => describeNames(fields, values)));
  const quotedTitles = Array.from(titles, (title) => `“${title}”`).join('、');
  return `${reason}，不能确定这些内容属于哪份草稿，本次未保存。已有草稿的当事人：${quotedTitles}。请在 values 中加上 draft 再保存：属于其中一份的（包括更正其当事人名称，名称留空即删去该当事人），写引号内的文字；属于另一案件，或由另一人签名的，写“${ANOTHER_CASE}”。以后各次保存不必再写 draft，但草稿不止一份时，每次都要给出全部当事人名称，有签名的也要给出`;
}
