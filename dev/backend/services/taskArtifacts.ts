// The files that cloud tasks have made. Tests can add files, and choose a wrong status or wrong headers for them.
import { hash } from 'node:crypto';
import { mimeForExtension } from '../../../host/localWorkspace/store/fileKinds.ts';
import { errorReply, Reply, type ServiceGroup } from '../service.ts';
import type { UserState } from '../userStates.ts';

/**
 * Holds only what is sent around the content. The bytes are in state.files, under the same key.
 */
interface ArtifactResponse {
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;
}

const artifactResponsesOf = (state: UserState) =>
  state.document('taskArtifacts', (): Record<string, ArtifactResponse> => ({}));

/**
 * Task "t1" with artifact "a2" gives "t1/a2". Both stores use this key, so saving and downloading
 * must build it here.
 */
const keyOf = (taskId: string, artifactId: string) => `${taskId}/${artifactId}`;

export function putTaskArtifact(
  state: UserState,
  {
    taskId,
    artifactId,
    fileName,
    content,
    status = 200,
    headers = {},
  }: {
    readonly taskId: string;
    readonly artifactId: string;
    readonly fileName: string;
    readonly content: Uint8Array;
    readonly status?: number;
    /** These replace the correct headers, to test faulty responses. */
    readonly headers?: Readonly<Record<string, string>>;
  },
): void {
  // Content and response are two separate entries, and a download needs both. Storing the same ids
  // again replaces both.
  state.files.set(keyOf(taskId, artifactId), content);
  // The caller's headers are spread last, so they win over the computed ones. Names must be given
  // in lower case, since "Content-Type" would be added beside "content-type" instead of replacing
  // it. Size and digest are computed from the real content, so a test can contradict them on
  // purpose.
  artifactResponsesOf(state)[keyOf(taskId, artifactId)] = {
    status,
    headers: {
      'content-disposition': `attachment; filename*=UTF-8''${encodeURIComponent(fileName)}`,
      'content-type': mimeForExtension(fileName.slice(fileName.lastIndexOf('.'))),
      'x-artifact-size': String(content.length),
      'x-artifact-sha256': hash('sha256', content),
      ...headers,
    },
  };
}

export const taskArtifacts: ServiceGroup = {
  token: 'bearer',
  services: {
    'GET /morvelin/api/cloud-agent/tasks/{task}/artifacts/{artifact}/download'({ state, pathParams }) {
      const key = keyOf(pathParams.task, pathParams.artifact);
      // The empty object lets the destructuring work for an unknown key. Status and headers are
      // then undefined, which leads to the 404 below.
      const { status, headers } = artifactResponsesOf(state)[key] ?? {};
      const content = state.files.get(key);
      // An artifact of zero bytes is still delivered, because an empty Uint8Array is truthy.
      return status && headers && content ? new Reply(status, headers, content) : errorReply(404);
    },
  },
};
