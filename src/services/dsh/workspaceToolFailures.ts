// Texts for the model about failed tools of the local workspace. They ask the model to report the failure instead of
// making up files.

const DO_NOT_INVENT = '请如实向用户说明，不得编造任何文件数量、名称或内容。';
const READ_DENIED = `当前没有读取该文件的授权。请告知用户，并请用户在权限设置中授权后重试。${DO_NOT_INVENT}`;

export const WORKSPACE_TOOL_FAILURE_LEADS = Object.freeze({
  WORKSPACE_READ_REJECTED: READ_DENIED,
  WORKSPACE_READ_DENIED: READ_DENIED,
  WORKSPACE_LIST_DENIED: `当前没有授权，无法获取工作空间的文件列表。${DO_NOT_INVENT}`,
  WORKSPACE_SEARCH_DENIED: `当前没有授权，无法检索工作空间。${DO_NOT_INVENT}`,
  WORKSPACE_FILE_ID_INVALID: `文件标识无效或已失效，该文件可能已被删除、移动，或属于其他工作空间。${DO_NOT_INVENT}`,
  WORKSPACE_READ_BAD_FILE_ID: `文件标识无效或已失效，可以重新查找该文件后再读取。${DO_NOT_INVENT}`,
  WORKSPACE_READ_TOO_LARGE: `该文件超出可读取的大小，可以拆分或压缩后重试。${DO_NOT_INVENT}`,
  WORKSPACE_READ_NOT_FOUND: `该文件不存在或已被删除。${DO_NOT_INVENT}`,
  WORKSPACE_READ_UNSUPPORTED: `该文件的类型或内容无法解析，文件可能已损坏。${DO_NOT_INVENT}`,
});

/** Texts for error codes that aren't listed above. The first pattern that matches the code decides. */
export const WORKSPACE_TOOL_FAILURE_FAMILY_RULES = Object.freeze([
  {
    pattern: /WORKSPACE_[A-Z_]*(?:DENIED|REJECTED|FORBIDDEN|UNAUTHENTICATED)/,
    lead: WORKSPACE_TOOL_FAILURE_LEADS.WORKSPACE_READ_REJECTED,
  },
  {
    pattern: /WORKSPACE_[A-Z_]*FILE_ID/,
    lead: WORKSPACE_TOOL_FAILURE_LEADS.WORKSPACE_FILE_ID_INVALID,
  },
  { pattern: /WORKSPACE_[A-Z_]*TOO_LARGE/, lead: WORKSPACE_TOOL_FAILURE_LEADS.WORKSPACE_READ_TOO_LARGE },
  {
    pattern: /WORKSPACE_[A-Z_]*(?:UNSUPPORTED|CORRUPT|DAMAGED)/,
    lead: WORKSPACE_TOOL_FAILURE_LEADS.WORKSPACE_READ_UNSUPPORTED,
  },
  { pattern: /WORKSPACE_[A-Z_]*NOT_FOUND/, lead: WORKSPACE_TOOL_FAILURE_LEADS.WORKSPACE_READ_NOT_FOUND },
]);
