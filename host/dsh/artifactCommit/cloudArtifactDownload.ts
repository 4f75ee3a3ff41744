// Downloads a file that a cloud task has made, checks it, and writes it into the engine's sandbox.
import { isFilled, withoutTrailing } from '#shared/simpleValues.ts';
import { tokenHeader } from '../../common/backendClient.ts';
import { cloudAgentTaskPath } from '../cloudAgent/client.ts';
import {
  CLOUD_ARTIFACT_DOWNLOAD_MAX_BYTES,
  type CloudArtifactFile,
  type CloudArtifactRefusal,
  refuse,
  verifyCloudArtifactDownload,
} from './cloudArtifactChecks.ts';
import { cloudArtifactBinaryStagingPath } from './cloudArtifacts.ts';
import {
  BodyTooLarge,
  type CloudArtifactDownloadHttp,
  type CloudArtifactDownloadResponse,
  createDownloadHttp,
} from './downloadHttp.ts';
import {
  type CloudArtifactStagingIo,
  realCloudArtifactStagingIo,
  writeCloudArtifactStagingAtomic,
} from './sandboxFiles.ts';

/**
 * Enough of the 64 hex digits to recognise a file in the log.
 */
const LOGGED_HASH_DIGITS = 12;

export interface CloudArtifactDownloadInput {
  readonly voktToken: string;
  readonly taskId: string;
  readonly artifactId: string;
  readonly sandboxRoot: string;
}

export interface CloudArtifactDownloadDeps {
  readonly baseUrl: string;
  readonly http?: CloudArtifactDownloadHttp;
  readonly io?: CloudArtifactStagingIo;
  /**
   * Used twice: as the limit for the HTTP client and again when the finished download is checked.
   */
  readonly maxBytes?: number;
  readonly logger?: { info(line: string): void; warn(line: string): void };
}

type FailureKind =
  'config-missing' | 'unreachable' | 'auth-required' | 'not-found' | 'gone' | 'server-error' | 'write-failed';

/**
 * A refusal means that the file arrived but was not acceptable, or was too large to read. The
 * other failures concern the set-up, the transfer or the disk. `relativePath` is relative to the
 * sandbox's root.
 */
export type CloudArtifactDownloadResult =
  | { readonly ok: true; readonly staged: CloudArtifactFile & { readonly relativePath: string } }
  | CloudArtifactRefusal
  | { readonly ok: false; readonly kind: FailureKind; readonly message: string };

function fail(kind: FailureKind, message: string) {
  // `as const` keeps `ok` as the literal `false`, which callers need to tell the members of the
  // result type apart.
  return { ok: false, kind, message } as const;
}

export function cloudAgentArtifactDownloadPath(taskId: string, artifactId: string): string {
  // The encoding keeps an id that contains a slash or a question mark within its own path segment.
  return `${cloudAgentTaskPath(taskId)}/artifacts/${encodeURIComponent(artifactId)}/download`;
}

/**
 * A status that isn't listed here, such as 500, ends as `server-error` in the download function.
 */
const FAILURE_BY_STATUS: Readonly<Record<number, ReturnType<typeof fail>>> = {
  401: fail('auth-required', 'vokt 身份被云端产物下载拒绝'),
  403: fail('auth-required', 'vokt 身份被云端产物下载拒绝'),
  404: fail('not-found', '云端委托任务或产物不存在'),
  410: fail('gone', '云端产物已过期或字节不可得'),
};

/** Doesn't throw: if the download fails, the result says why. */
export async function downloadCloudArtifactToSandbox(
  { voktToken, taskId, artifactId, sandboxRoot }: CloudArtifactDownloadInput,
  deps: CloudArtifactDownloadDeps,
): Promise<CloudArtifactDownloadResult> {
  const { http = createDownloadHttp(), io = realCloudArtifactStagingIo, logger } = deps;
  const { maxBytes = CLOUD_ARTIFACT_DOWNLOAD_MAX_BYTES } = deps;
  const baseUrl = withoutTrailing(deps.baseUrl, '/');
  // The settings are checked before any request, so a missing address, token or sandbox costs no
  // network traffic.
  if (baseUrl === '') return fail('config-missing', 'backend 基地址未装配');
  if (!isFilled(voktToken)) return fail('config-missing', 'vokt token 未就绪');
  if (!isFilled(sandboxRoot)) return fail('config-missing', '沙箱根不可用');

  let response: CloudArtifactDownloadResponse;
  // Covers only the request up to the response's status and headers. The body is read later and
  // has its own error handling, because there a failure can also mean that the file is too large.
  try {
    response = await http(baseUrl + cloudAgentArtifactDownloadPath(taskId, artifactId), {
      method: 'GET',
      headers: { accept: 'application/octet-stream', ...tokenHeader.bearer(voktToken) },
      maxBytes,
    });
  } catch {
    return fail('unreachable', '云端产物下载传输失败');
  }
  const { status, header } = response;
  if (status !== 200) {
    // A 404 with a text page probably comes from a gateway and not from the backend. So it doesn't mean that the file
    // is missing.
    const isFromGateway = status === 404 && header('content-type')?.startsWith('text/');
    // A 404 from the backend gives `not-found`, but one with `text/html` skips the table and gives
    // `server-error`, so the caller isn't told that the file is gone.
    const failure = isFromGateway ? undefined : FAILURE_BY_STATUS[status];
    return failure ?? fail('server-error', `云端产物下载失败（http ${status}）`);
  }
  let bytes: Uint8Array;
  try {
    bytes = await response.bytes();
  } catch (error) {
    // Gives the same refusal as the size check on the finished download, so callers see one kind
    // for both cases.
    return error instanceof BodyTooLarge
      ? refuse('too-large')
      : fail('unreachable', '云端产物下载响应体读取失败');
  }

  // The limit is passed on again because `http` can be replaced through `deps`, and this function
  // can't rely on a replacement to enforce it.
  const verdict = verifyCloudArtifactDownload({
    filenameHeader: header('content-disposition'),
    contentTypeHeader: header('content-type'),
    sizeHeader: header('x-artifact-size'),
    sha256Header: header('x-artifact-sha256'),
    bytes,
    maxBytes,
  });
  if (!verdict.ok) {
    // Logs the kind only, and leaves out the file name and the headers.
    logger?.warn(`cloud artifact download rejected: kind=${verdict.kind}`);
    return verdict;
  }
  const { ok: _, ...file } = verdict;
  // The path is built from the ids and the checked extension. The name from the header is only
  // returned to the caller and has no part in where the file is written.
  const relativePath = cloudArtifactBinaryStagingPath(taskId, artifactId, file.extension);
  // Nothing reaches the disk before this point, so a refused download leaves no file in the
  // sandbox.
  const writeResult = writeCloudArtifactStagingAtomic(io, sandboxRoot, relativePath, bytes);
  if (!writeResult.ok) {
    logger?.warn(`cloud artifact staging write failed: code=${writeResult.code}`);
    return fail('write-failed', '云端产物暂存写入失败');
  }
  const loggedHash = file.sha256.slice(0, LOGGED_HASH_DIGITS);
  logger?.info(`cloud artifact staged: task=<redacted> size=${file.sizeBytes} sha=${loggedHash}`);
  return { ok: true, staged: { relativePath, ...file } };
}
