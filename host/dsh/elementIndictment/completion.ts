// Checks whether a court form is complete: which fields still need a value, and which hold a choice that the form
// doesn't offer.
import { isBlank } from '#shared/simpleValues.ts';

/**
 * Applies to the labels only. Invalid choices are all reported.
 */
const MAX_MISSING_LABELS = 10;
const OWNERSHIP_CHOICE_KIND = 'organization_ownership_choice';
/** Fields of these kinds belong to groups. One value is enough for a whole group. */
const ORGANIZATION_GROUP_KINDS: readonly string[] = ['organization_type_choice', OWNERSHIP_CHOICE_KIND];
const OWNERSHIP_OTHER_KIND = 'ownership_other_detail';
const POLICE_CHOICE_KIND = 'police_assistance_choice';
const POLICE_CLUES_KIND = 'police_assistance_clues';

export interface ElementFieldView {
  readonly field_id: string;
  readonly label: string;
  readonly input_type: string;
  readonly options: readonly string[];
  readonly section: string;
  readonly group_label: string;
  readonly semantic_kind: string;
  readonly table_index: number;
}

export interface ElementCompletion {
  readonly ready: boolean;
  /** At most 10: only the fields in `missingLabels` are counted. */
  readonly missingCount: number;
  readonly missingLabels: readonly string[];
  readonly invalidChoices: readonly { readonly label: string; readonly value: string }[];
}

export type ElementValues = Readonly<Record<string, string>>;

/**
 * Numbers, null and other non-strings count as no value, as does blank text. A true result also
 * narrows the type to string.
 */
export const hasValue = (value: unknown): value is string => typeof value === 'string' && !isBlank(value);

export function evaluateElementCompletion(
  fields: readonly ElementFieldView[],
  values: ElementValues,
): ElementCompletion {
  // An id without a value of its own gives an empty string, and `Object.hasOwn` keeps an id such
  // as `constructor` from reading an inherited member.
  const valueIn = ({ field_id: id }: ElementFieldView) =>
    Object.hasOwn(values, id) ? values[id].trim() : '';
  // The kind is part of the key, so type and ownership fields under the same table and label form
  // two groups, and each group needs its own value.
  const groupKeyOf = ({ table_index, group_label, semantic_kind }: ElementFieldView) =>
    JSON.stringify([table_index, group_label, semantic_kind]);
  const isGrouped = ({ semantic_kind }: ElementFieldView) => ORGANIZATION_GROUP_KINDS.includes(semantic_kind);
  // Collected before any field is judged, so a filled field also satisfies the empty ones that
  // come before it in its group.
  const filledGroups = new Set(
    fields.filter((field) => isGrouped(field) && valueIn(field) !== '').map(groupKeyOf),
  );
  const isChosen = (kind: string, value: string) =>
    fields.some((field) => field.semantic_kind === kind && valueIn(field) === value);
  const needsClues = isChosen(POLICE_CHOICE_KIND, '是');
  const needsOwnership = isChosen(OWNERSHIP_CHOICE_KIND, '其他');
  const isNeeded = (field: ElementFieldView) => {
    if (isGrouped(field)) return !filledGroups.has(groupKeyOf(field));
    if (field.semantic_kind === POLICE_CLUES_KIND) return needsClues;
    return field.semantic_kind !== OWNERSHIP_OTHER_KIND || needsOwnership;
  };

  // While a group is empty, each of its fields is listed. With 12 missing fields, 10 labels are
  // left; cutting the list can't make it empty, so `ready` stays correct.
  const missingLabels = fields
    .filter((field) => valueIn(field) === '' && isNeeded(field))
    .map(({ label }) => label)
    .slice(0, MAX_MISSING_LABELS);
  // One value may hold several choices joined by 、. With the options 甲 and 乙, the value 甲、丙
  // reports only 丙. A choice field without options accepts any text.
  const invalidChoices = fields.flatMap((field) => {
    const { input_type, options, label } = field;
    if (input_type !== 'choice' || options.length === 0) return [];
    return valueIn(field)
      .split('、')
      .map((part) => part.trim())
      .filter((part) => part !== '' && !options.includes(part))
      .map((value) => ({ label, value }));
  });
  const missingCount = missingLabels.length;
  return {
    ready: missingCount + invalidChoices.length === 0,
    missingCount,
    missingLabels,
    invalidChoices,
  };
}
