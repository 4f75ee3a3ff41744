// Tools whose work the host does: the plug-in only declares them and posts each call to the tool's route.
import { randomUUID } from 'node:crypto';
import type { ToolFaceKey } from '../host/dsh/tools/toolFaces.ts';
import { isRecord, parseJson } from '../src/services/dsh/text.ts';
import { postToHost, readHostAccess } from './hostPost.ts';
import type { ArgumentSchema, EnginePlugin, EngineTool, ToolCallContext } from './types.ts';

export interface HostToolDeclaration {
  /** Package whose address and secret the tool uses. */
  readonly face: ToolFaceKey;
  /** Last part of the tool's path at the host. */
  readonly route: string;
  readonly name: string;
  readonly description: string;
  readonly properties: Readonly<Record<string, ArgumentSchema>>;
  readonly required?: readonly string[];
  /** Id under which the host remembers the call and its outcome; by default a new one for each call. */
  readonly requestId?: (call: ToolCallContext) => string;
}

/** A plug-in that brings these tools and nothing else. */
export function createHostPlugin(...tools: readonly HostToolDeclaration[]): EnginePlugin {
  return { tools: tools.map(createHostTool) };
}

function createHostTool(tool: HostToolDeclaration): EngineTool {
  const { face, route, name, description, properties, required } = tool;
  const requestId = tool.requestId ?? (() => randomUUID());
  return {
    name,
    description,
    parameters: { type: 'object', properties, required },
    async execute(args, call) {
      const access = readHostAccess(face);
      if (access === null) throw new Error('该工具当前未启用');
      // Only what is declared goes out: the host reads further members that are not the model's to set.
      const declaredArguments = Object.entries(args).filter(([key]) => Object.hasOwn(properties, key));
      const { status, text } = await postToHost(
        access,
        `/morvelin/tools/${route}`,
        {
          ...Object.fromEntries(declaredArguments),
          toolId: name,
          sessionId: call.sessionId,
          requestId: requestId(call),
          callId: call.callId,
        },
        call.signal,
      ).catch(() => {
        throw new Error('本机工具服务没有响应');
      });
      if (status !== 200) throw new Error(text);
      return extractResult(text);
    },
  };
}

/**
 * The part of an answer that is for the model. A marker has to stand alone, not within JSON: the host later puts
 * whole documents in its place.
 */
function extractResult(text: string): string {
  const answer = parseJson(text);
  if (!isRecord(answer)) return text;
  if (typeof answer.marker === 'string') {
    return typeof answer.hint === 'string' ? `${answer.marker}\n${answer.hint}` : answer.marker;
  }
  return typeof answer.conclusion === 'string' ? answer.conclusion : text;
}
