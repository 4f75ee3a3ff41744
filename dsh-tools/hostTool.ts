// Creates tools whose work is done by the host. The plug-in only declares the tools and sends each call to the host.
import { randomUUID } from 'node:crypto';
import { isRecord, parseJson } from '#shared/simpleValues.ts';
import type { ToolFaceKey } from '../host/dsh/tools/toolFaces.ts';
import { postToHost, readHostAccess } from './hostPost.ts';
import type { ArgumentSchema, EnginePlugin, EngineTool, ToolCallContext } from './types.ts';

export interface HostToolDeclaration {
  /** The package whose address and token the tool uses. */
  readonly face: ToolFaceKey;
  /** The last part of the URL to which the tool's calls are sent. */
  readonly route: string;
  readonly name: string;
  readonly description: string;
  readonly properties: Readonly<Record<string, ArgumentSchema>>;
  readonly required?: readonly string[];
  /** Returns the id under which the host remembers the call and its result. By default, each call gets a new id. */
  readonly requestIdFor?: (call: ToolCallContext) => string;
}

export function createHostPlugin(...tools: readonly HostToolDeclaration[]): EnginePlugin {
  return { tools: tools.map(createHostTool) };
}

function createHostTool(tool: HostToolDeclaration): EngineTool {
  const { face, route, name, description, properties, required } = tool;
  const requestIdFor = tool.requestIdFor ?? (() => randomUUID());
  return {
    name,
    description,
    parameters: { type: 'object', properties, required },
    async execute(args, call) {
      const access = readHostAccess(face);
      if (access === null) throw new Error('该工具当前未启用');
      // Sends only the declared arguments. The host also reads other fields, which the model must not set.
      const declaredArguments = Object.entries(args).filter(([key]) => Object.hasOwn(properties, key));
      const { status, text } = await postToHost(
        access,
        `/morvelin/tools/${route}`,
        {
          ...Object.fromEntries(declaredArguments),
          toolId: name,
          sessionId: call.sessionId,
          requestId: requestIdFor(call),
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
 * Returns the part of the host's response that the model gets. A marker is returned as plain text and not as JSON,
 * because the host later replaces it with whole documents.
 */
function extractResult(text: string): string {
  const answer = parseJson(text);
  if (!isRecord(answer)) return text;
  if (typeof answer.marker === 'string') {
    return typeof answer.hint === 'string' ? `${answer.marker}\n${answer.hint}` : answer.marker;
  }
  return typeof answer.conclusion === 'string' ? answer.conclusion : text;
}
