// The web pages on which a user sees his cloud account when he is away from his PC. They are simple lists and forms,
// without sign-in or scripts. Use them to try how a PC and the web exchange changes.
import { ACCOUNTS, type Account } from '../accounts.ts';
import { errorReply, Reply, type Service, type ServiceCall, type ServiceGroup } from '../service.ts';
import {
  addMessage,
  type CloudConversation,
  changeMessage,
  conversationsOf,
  findConversation,
  renumber,
} from '../sync/conversations.ts';
import { pcTasksOf, queueTask } from '../sync/tasks.ts';
import {
  type CloudWorkspace,
  canReceiveTasks,
  deleteWorkspace,
  findWorkspace,
  putFile,
  removeFile,
  workspacesOf,
} from '../sync/workspaces.ts';
import type { UserState } from '../userStates.ts';

/**
 * What a handler gets once the user in the path has been resolved.
 */
interface AccountCall extends ServiceCall {
  readonly account: Account;
  readonly state: UserState;
}

/**
 * Finds the account from the {user} part of the path, since these pages have no sign-in. An
 * unknown user gets 404 before `show` runs, so handlers can rely on account and state.
 */
const withAccount = (show: (visit: AccountCall) => unknown): Service<ServiceCall> => {
  return (call) => {
    const account = ACCOUNTS.find(({ userId }) => userId === call.pathParams.user);
    return account ? show({ ...call, account, state: call.stateOf(account) }) : errorReply(404);
  };
};

/** Creates a service that handles a form, and then shows the account's page again. */
const createFormHandler = (
  change: (visit: AccountCall, form: FormData) => void | Promise<void>,
): Service<ServiceCall> =>
  withAccount(async (visit) => {
    // The change is awaited before the redirect, so the page that loads next already shows it.
    await change(visit, await visit.form());
    // Status 303 makes the browser fetch the page with GET, so reloading it doesn't send the form
    // again.
    return new Reply(303, { location: `/web/${visit.account.userId}` }, '');
  });

/**
 * Adds the lookup of the conversation to createFormHandler. If it is gone, for example because it
 * was deleted in another tab, the change is skipped and the page is still shown again.
 */
const createConversationHandler = (
  change: (conversation: CloudConversation, form: FormData, visit: AccountCall) => void,
) =>
  createFormHandler((visit, form) => {
    const conversation = findConversation(visit.state, visit.pathParams.conversation);
    if (conversation) change(conversation, form, visit);
  });

export const webSide: ServiceGroup = {
  token: 'none',
  services: {
    'GET /web': () =>
      htmlPage(
        '网页端',
        ACCOUNTS.map(({ userId, name }) => `<p><a href="/web/${userId}">${name}</a>`).join(''),
      ),
    'GET /web/{user}': withAccount(({ account, state }) =>
      htmlPage(`${account.name}的网页端`, accountOverview(account, state)),
    ),

    'POST /web/{user}/conversations/{conversation}/delete': createConversationHandler((conversation) => {
      // Only a flag is set. The entry has to remain, because the services for the PC use it to
      // tell a deleted conversation from an unknown one.
      conversation.isDeleted = true;
    }),
    'POST /web/{user}/conversations/{conversation}/rebuild': createConversationHandler(renumber),
    'POST /web/{user}/conversations/{conversation}/messages': createConversationHandler(
      (conversation, form) => {
        // Text of nothing but spaces is ignored, because the `required` attribute of the field
        // lets it through.
        const text = String(form.get('text') ?? '').trim();
        if (text) addMessage(conversation, 'user', text);
      },
    ),
    'POST /web/{user}/conversations/{conversation}/messages/{message}/delete': createConversationHandler(
      (conversation, _form, { pathParams }) => {
        const message = conversation.messages.find(({ message_id }) => message_id === pathParams.message);
        // The message stays in the list, marked as deleted, and conversationSection leaves it out.
        // Going through changeMessage treats the deletion like any other change to a message.
        if (message) changeMessage(conversation, message, { isDeleted: true });
      },
    ),

    'POST /web/{user}/workspaces/{workspace}/files/{file}/delete': createFormHandler(
      ({ state, pathParams }) => {
        const workspace = workspacesOf(state)[pathParams.workspace];
        if (workspace) removeFile(state, workspace, pathParams.file);
      },
    ),
    'POST /web/{user}/workspaces/{workspace}/delete': createFormHandler(({ state, pathParams }) => {
      const workspace = findWorkspace(state, pathParams.workspace);
      if (!workspace) return;
      // The conversations of the workspace are marked as deleted too; otherwise they would stay on
      // the page without their workspace.
      deleteWorkspace(state, workspace);
      for (const conversation of Object.values(conversationsOf(state)))
        if (conversation.workspaceId === workspace.id) conversation.isDeleted = true;
    }),
    'POST /web/{user}/workspaces/{workspace}/tasks': createFormHandler(
      async ({ state, pathParams }, form) => {
        const workspace = workspacesOf(state)[pathParams.workspace];
        const text = String(form.get('text') ?? '').trim();
        // Checked before the attachment is read, so a form without text leaves no file behind in
        // the workspace.
        if (!workspace || !text) return;
        // A browser sends a file field that was left empty as a file of size 0, hence the check of
        // the size below.
        const attached = form.get('file');
        const files =
          attached instanceof File && attached.size > 0
            ? [putFile(state, workspace, attached.name, new Uint8Array(await attached.arrayBuffer()))]
            : [];
        // The attachment is already stored as a file of the workspace by now. The task refers to
        // it, and the claim passes its id and name to the PC, not its content.
        queueTask(state, workspace, { text, files });
      },
    ),
  },
};

/**
 * Builds the body of an account's page from the current state. Deleted workspaces and
 * conversations are left out, although their entries still exist.
 */
function accountOverview({ userId }: Account, state: UserState): string {
  const base = `/web/${userId}`;
  const workspaces = Object.values(workspacesOf(state)).filter(({ isDeleted }) => !isDeleted);
  // The filter makes a new array, so reversing it in place below doesn't change the order in the
  // state.
  const conversations = Object.values(conversationsOf(state)).filter(({ isDeleted }) => !isDeleted);
  // The hints for empty lists evaluate to false when there is something to show. The filter
  // removes these values, which would otherwise be joined in as the word "false".
  return [
    '<h2>工作空间</h2>',
    ...workspaces.map((workspace) => workspaceSection(`${base}/workspaces`, workspace)),
    workspaces.length === 0 &&
      '<p>在电脑上打开工作空间的菜单，勾选“与云端同步”，它的文件就会出现在这里。</p>',
    '<h2>对话</h2>',
    ...conversations.reverse().map((conversation) => conversationSection(base, conversation, state)),
    conversations.length === 0 && '<p>工作空间开始同步后，新的问答会出现在这里。</p>',
  ]
    .filter(Boolean)
    .join('');
}

function workspaceSection(base: string, workspace: CloudWorkspace): string {
  const { id, name, files } = workspace;
  // The same test that a claim applies, so the form for tasks appears only if a PC could receive
  // the task.
  const isOnPc = canReceiveTasks(workspace);
  // The list items have no end tags, which HTML allows. File names come from users and are
  // escaped, while the ids go into the form's address.
  const rows = files.map(
    (file) =>
      `<li>${escapeHtml(file.name)} · ${file.size} B${htmlForm(`${base}/${id}/files/${file.id}/delete`, '', '删除')}`,
  );
  // The names "text" and "file" are the ones that the handler for tasks reads from the form.
  const taskFields =
    '<input name="text" required placeholder="请电脑处理：整理一份证据清单"><input type="file" name="file">';
  return `<section><h3>${escapeHtml(name)}</h3><p>${isOnPc ? '在电脑上' : '没有电脑提供它'}</p><ul>${rows.join('')}</ul>
    ${isOnPc ? htmlForm(`${base}/${id}/tasks`, taskFields, '交给电脑') : ''}
    ${htmlForm(`${base}/${id}/delete`, '', '删除工作空间')}</section>`;
}

function conversationSection(base: string, conversation: CloudConversation, state: UserState): string {
  // All forms of this section start with this path, which has to match the routes in webSide.
  const path = `${base}/conversations/${conversation.id}`;
  // The role doubles as the CSS class: htmlPage has a bold style for "user".
  const messages = conversation.messages
    .filter(({ isDeleted }) => !isDeleted)
    .map(
      ({ message_id, role, content }) =>
        `<li class="${role}"><pre>${escapeHtml(content)}</pre>${htmlForm(`${path}/messages/${message_id}/delete`, '', '删除')}`,
    );
  // Gathers the steps of every task of this conversation. They are listed after all messages, not
  // between them, so their position says nothing about time.
  const steps = Object.values(pcTasksOf(state))
    .filter(({ conversationId }) => conversationId === conversation.id)
    .flatMap((task) => task.steps)
    .map((step) => `<li class="step">${escapeHtml(step)}`);
  // An empty title is replaced by a placeholder, so that the section still has a heading.
  return `<section><h3>${escapeHtml(conversation.title || '未命名对话')}</h3><ul>${messages.join('')}${steps.join('')}</ul>
    ${htmlForm(`${path}/messages`, '<input name="text" required placeholder="写一条消息">', '发送')}
    ${htmlForm(`${path}/rebuild`, '', '让电脑重新读取')}${htmlForm(`${path}/delete`, '', '删除对话')}</section>`;
}

/**
 * `fields` is inserted as markup, so callers must escape any user text in it. The multipart
 * encoding is needed for the content of an attached file to be sent; with the default encoding
 * only its name would arrive.
 */
function htmlForm(action: string, fields: string, button: string): string {
  return `<form method="post" enctype="multipart/form-data" action="${action}">${fields}<button>${button}</button></form>`;
}

/**
 * `body` must be finished markup, with user text already escaped by the section that built it.
 */
function htmlPage(title: string, body: string): Reply {
  const style =
    'body{font:16px/1.6 sans-serif;max-width:46rem;margin:2rem auto;padding:0 1rem}section{border-top:1px solid #ccc}' +
    'form{display:inline;margin-left:.5rem}pre{white-space:pre-wrap;font:inherit;margin:0}.user{font-weight:600}' +
    '.step{color:#666}';
  const html = `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>${title}</title><style>${style}</style><h1>${title}</h1>${body}</html>`;
  return new Reply(200, { 'content-type': 'text/html; charset=utf-8' }, html);
}

function escapeHtml(text: string): string {
  // "<" becomes "&#60;". Everything is replaced in one pass, so the "&" of a new reference isn't
  // escaped again. Single quotes are left alone, so attributes that hold escaped text must use
  // double quotes.
  return text.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);
}
