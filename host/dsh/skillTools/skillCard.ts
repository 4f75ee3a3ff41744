// Turns a skill's card into a text for the model. The card has the skill's name, instructions, steps and inputs.
import { isOneOf } from '#shared/protocol/index.ts';
import { cutText, isRecord, textOrEmpty } from '#shared/simpleValues.ts';

export const SKILL_CLOUD_DELEGATE_GUIDANCE =
  '该技能引用了本地无法执行的能力，请改调 cloud_delegate 工具完成，不要在本地照做。';
const LOCAL_GUIDANCE = '该技能可在本地按上述步骤执行。';

const EXECUTION_HINTS = ['local', 'cloud_delegate'] as const;
const MAX_NAME_CHARS = 200;
const MAX_INSTRUCTIONS_CHARS = 32_000;
const MAX_WORKFLOW_CHARS = 16_000;
const MAX_SCHEMA_CHARS = 8000;

export interface SkillCard {
  readonly executionHint: string;
  readonly text: string;
}

/** Returns null if `skill` isn't a valid card, belongs to another skill, or has no text. */
export function readSkillCard(skill: unknown, skillId: string): SkillCard | null {
  if (!isRecord(skill) || skill.skill_id !== skillId) return null;
  const { execution_hint: executionHint } = skill;
  if (!isOneOf(executionHint, EXECUTION_HINTS)) return null;
  const name = truncate(textOrEmpty(skill.name), MAX_NAME_CHARS);
  const instructions = truncate(textOrEmpty(skill.instructions), MAX_INSTRUCTIONS_CHARS);
  const steps = truncate(serializeWorkflowSteps(skill.workflow_steps), MAX_WORKFLOW_CHARS);
  const inputs = truncate(textOrJson(skill.input_schema) ?? '', MAX_SCHEMA_CHARS);
  if (name + instructions + steps === '') return null;
  const guidance = executionHint === 'cloud_delegate' ? SKILL_CLOUD_DELEGATE_GUIDANCE : LOCAL_GUIDANCE;
  const sections = [
    `技能名称：${name}`,
    instructions && `操作指令：\n${instructions}`,
    steps && `执行步骤：\n${steps}`,
    inputs && `输入参数：\n${inputs}`,
    `执行方式提示：${guidance}`,
  ];
  return { executionHint, text: sections.filter(Boolean).join('\n\n') };
}

/** Returns the steps as numbered lines. Invalid steps are left out, but the other steps keep their numbers. */
function serializeWorkflowSteps(steps: unknown): string {
  if (!Array.isArray(steps)) return textOrEmpty(steps);
  const stepLines = steps.map((step, index) => {
    const text = textOrJson(step);
    return text === null ? [] : `${index + 1}. ${text}`;
  });
  return stepLines.flat().join('\n');
}

function textOrJson(value: unknown): string | null {
  if (typeof value === 'object' && value !== null) return JSON.stringify(value);
  return typeof value === 'string' ? value : null;
}

function truncate(text: string, maxLength: number): string {
  return text.length > maxLength ? `${cutText(text, maxLength)}\n（内容过长已截断）` : text;
}
