// The engine's own tools. With them, the model can ask the user questions, hand over files, and read and write files in
// the session's folder.
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { EngineTool, ToolCallContext } from '../../dsh-tools/types.ts';
import { ENGINE_ASK_USER_TOOL, ENGINE_PRESENT_TOOL } from '../../host/dsh/engineProfile/enginePackages.ts';
import { isBelow } from '../../host/localWorkspace/store/paths.ts';
import type { DecisionRequests } from './requests.ts';
import type { Session } from './sessions.ts';

const textParameter = (description: string) => ({ type: 'string', description }) as const;

/**
 * These names must match the ones that `fileTools` gives to the tools that change files. `read` is
 * left out because it changes nothing.
 */
export const WRITING_TOOLS: readonly string[] = ['write', 'edit'];

/**
 * The returned tool waits for the host's answer without a time limit of its own. If the call is
 * aborted first, `ask` rejects with the signal's reason, so the tool fails instead of returning
 * text.
 */
export function questionTool(requests: DecisionRequests): EngineTool {
  return {
    name: ENGINE_ASK_USER_TOOL,
    description: '向用户提问并等待回答。',
    parameters: {
      type: 'object',
      properties: {
        questions: {
          type: 'array',
          items: {
            type: 'object',
            properties: {
              id: textParameter('问题编号'),
              question: textParameter('问题'),
              options: {
                type: 'array',
                items: { type: 'object', properties: { label: textParameter('选项') } },
              },
            },
            required: ['id', 'question'],
          },
        },
      },
      required: ['questions'],
    },
    async execute({ questions }, call) {
      const answer = await requests.ask('user-questions/request', call.sessionId, { questions }, call.signal);
      return JSON.stringify(answer);
    },
  };
}

/**
 * `turn` is a function because the tool is created before it runs: the number is read only when
 * files are presented.
 */
export function presentTool(session: Session, turn: () => number): EngineTool {
  return {
    name: ENGINE_PRESENT_TOOL,
    description: '把工作目录中的文件交付给用户。',
    parameters: {
      type: 'object',
      properties: {
        files: {
          type: 'array',
          items: {
            type: 'object',
            properties: { path: textParameter('文件路径'), description: textParameter('说明') },
            required: ['path'],
          },
        },
      },
      required: ['files'],
    },
    async execute(args, { callId }) {
      // A model may write null for a description that it leaves out.
      const files = (args.files as readonly { path: string; description?: string | null }[]).map(
        ({ path: file, description }) => ({ path: file, ...(description ? { description } : {}) }),
      );
      // With `/w` as the folder, `a/../b.txt` resolves to `/w/b.txt` and is looked up there;
      // `../b.txt` resolves to `/b.txt` and counts as missing even if it exists.
      const missing = files.filter(({ path: file }) => {
        const target = path.resolve(session.cwd, file);
        return !isBelow(session.cwd, target) || !existsSync(target);
      });
      // Includes missing files, so that the host can tell the user which files he doesn't get.
      session.record('deliverables/presented', { turn: turn(), callId, files });
      if (missing.length === 0) return '文件已交付。';
      const names = missing.map((file) => file.path).join('、');
      return `工作目录中没有 ${names}，没有交付。工作空间里已有的文件用户看得到，不必再交付。`;
    },
  };
}

export function fileTools(session: Session): EngineTool[] {
  // An absolute path replaces the folder in `path.resolve`, so the check has to look at the result
  // and not at the argument.
  const resolveInside = (file: unknown) => {
    const target = path.resolve(session.cwd, String(file));
    if (!isBelow(session.cwd, target)) throw new Error('path outside the working folder');
    return target;
  };
  // For `read` and `edit`, which need a file that is there. `write` uses `resolveInside` alone,
  // because it may create the file.
  const resolveExisting = (file: unknown) => {
    const target = resolveInside(file);
    // The host removes files from this folder after they have been handed over and saved.
    if (!existsSync(target))
      throw new Error(
        `工作目录中没有 ${file}。已交付的文件用户可能改过，要改请先读工作空间里的那份，再用 write 写出全文交付`,
      );
    return target;
  };
  // Each field becomes a required string that is described by its own name. `run` is synchronous
  // and may throw; the `async` function around it turns that into a rejected promise.
  const createTool = (
    name: string,
    description: string,
    fields: readonly string[],
    run: (args: Readonly<Record<string, unknown>>) => string,
  ): EngineTool => ({
    name,
    description,
    parameters: {
      type: 'object',
      properties: Object.fromEntries(fields.map((field) => [field, textParameter(field)])),
      required: fields,
    },
    execute: async (args, _call: ToolCallContext) => run(args),
  });
  return [
    createTool('read', '读取工作目录中的文件。', ['path'], (args) =>
      readFileSync(resolveExisting(args.path), 'utf8'),
    ),
    createTool('write', '在工作目录中写入文件。', ['path', 'content'], (args) => {
      const target = resolveInside(args.path);
      mkdirSync(path.dirname(target), { recursive: true });
      writeFileSync(target, String(args.content));
      return `已写入 ${args.path}`;
    }),
    createTool('edit', '替换文件中的一段文字。', ['path', 'old', 'new'], (args) => {
      const target = resolveExisting(args.path);
      const content = readFileSync(target, 'utf8');
      // Without this check, `replace` would leave the content as it is, and the tool would still
      // report a change.
      if (!content.includes(String(args.old))) throw new Error('text not found');
      // The new text comes from a function because `replace` gives `$&` and similar patterns in a
      // replacement string a special meaning. Only the first match changes: in `a b a`, replacing
      // `a` with `c` gives `c b a`.
      writeFileSync(
        target,
        content.replace(String(args.old), () => String(args.new)),
      );
      return `已修改 ${args.path}`;
    }),
  ];
}
