// Runs in every document before its own scripts: the page's end of the channels. In the top document it then runs the
// application's page script, with a `require('electron')` of its own.
// biome-ignore lint/correctness/noUnusedVariables: the shell adds the call to it.
function pageSide(platform, runPageScript) {
  const toShell = window.toShell;
  const documentId = Math.random();
  let requestsMade = 0;
  const requests = new Map();
  const listeners = new Map();
  const filePaths = new WeakMap();
  // Each message gets a turn of its own: what awaits an answer has gone on before the next message is heard.
  const inbox = new MessageChannel();
  inbox.port1.onmessage = ({ data }) => take(data);

  const ipcRenderer = { invoke, on: addListener, off: removeListener, removeListener };
  const contextBridge = { exposeInMainWorld };
  const webUtils = { getPathForFile: (file) => filePaths.get(file) ?? '' };

  // The shell's way in, and that of tests that call a channel past the page script.
  const shellSide = { invoke, receive, pickedFiles: [] };
  Object.defineProperty(window, 'shellSide', { value: shellSide });

  let tellGuestElement = null;
  if (window === window.top) {
    tellGuestElement = watchGuestElements(toShell);
    window.addEventListener('contextmenu', reportContextMenu);
    window.addEventListener('change', holdPickedFiles, true);
    window.addEventListener('drop', holdDroppedFiles, true);
    window.addEventListener('DOMContentLoaded', reportFirstPicture);
    window.addEventListener('resize', reportSize);
    const module = { exports: {} };
    runPageScript(() => ({ ipcRenderer, contextBridge, webUtils }), module, module.exports, { platform });
  }

  function invoke(channel, ...args) {
    const id = `${documentId}:${requestsMade++}`;
    return new Promise((resolve, reject) => {
      // What can't be copied fails here, as it does in the real shell.
      const bytes = [];
      const copies = takeOutBytes(structuredClone(args), bytes);
      requests.set(id, { resolve, reject });
      toShell({ kind: 'request', id, channel, args: copies, bytes });
    });
  }

  function addListener(channel, listener) {
    listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
  }

  function removeListener(channel, listener) {
    const others = (listeners.get(channel) ?? []).filter((other) => other !== listener);
    listeners.set(channel, others);
  }

  /** Settles once all are there. */
  async function receive(messages) {
    for (const message of messages)
      inbox.port2.postMessage(message.bytes?.length ? await complete(message) : message);
  }

  /** One whose bytes don't come is answered with that. */
  async function complete(message) {
    const read = async (address) => new Uint8Array(await (await fetch(address)).arrayBuffer());
    return Promise.all(message.bytes.map(read)).then(
      (bytes) => ({ ...message, bytes }),
      (error) => ({ kind: 'answer', id: message.id, error: String(error) }),
    );
  }

  function take(message) {
    if (message.kind === 'guest') {
      tellGuestElement?.(message);
      return;
    }
    if (message.kind === 'push') {
      const args = putInBytes(message.args, message.bytes);
      for (const listener of listeners.get(message.channel) ?? []) listener({}, ...args);
      return;
    }
    const request = requests.get(message.id);
    requests.delete(message.id);
    if (message.error === undefined) request?.resolve(putInBytes(message.value, message.bytes));
    else request?.reject(new Error(message.error));
  }

  function exposeInMainWorld(name, api) {
    Object.defineProperty(window, name, { value: frozenCopy(api), enumerable: true });
  }

  function frozenCopy(value) {
    if (typeof value !== 'object' || value === null) return value;
    const members = Object.entries(value).map(([key, member]) => [key, frozenCopy(member)]);
    return Object.freeze(
      Array.isArray(value) ? members.map(([, member]) => member) : Object.fromEntries(members),
    );
  }

  function reportFirstPicture() {
    requestAnimationFrame(() => setTimeout(() => toShell({ kind: 'painted' })));
  }

  function reportSize() {
    const { screenX, screenY, outerWidth, outerHeight } = window;
    toShell({ kind: 'resized', bounds: { x: screenX, y: screenY, width: outerWidth, height: outerHeight } });
  }

  function reportContextMenu(event) {
    const { target, clientX, clientY } = event;
    const can = (command) => document.queryCommandEnabled(command);
    const editFlags = {
      canUndo: can('undo'),
      canRedo: can('redo'),
      canCut: can('cut'),
      canCopy: can('copy'),
      canPaste: true,
      canDelete: can('delete'),
      canSelectAll: true,
    };
    const isEditable = target.isContentEditable || target.matches('input, textarea');
    const selectionText = String(getSelection());
    toShell({
      kind: 'context-menu',
      params: { x: clientX, y: clientY, isEditable, selectionText, editFlags },
    });
  }

  function holdPickedFiles(event) {
    const input = event.target;
    if (!event.isTrusted || !(input instanceof HTMLInputElement) || input.type !== 'file') return;
    void holdUntilPathsAreKnown(event, [...input.files], new Event('change', { bubbles: true }));
  }

  /** What else is dropped, such as a folder or a picture from a web page, has no path here. */
  function holdDroppedFiles(event) {
    const items = [...event.dataTransfer.items];
    if (!items.every((item) => item.webkitGetAsEntry()?.isFile)) return;
    const files = items.map((item) => item.getAsFile());
    // The event's own list is emptied as it ends.
    const dataTransfer = new DataTransfer();
    for (const file of files) dataTransfer.items.add(file);
    event.preventDefault();
    const copy = new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer });
    void holdUntilPathsAreKnown(event, files, copy);
  }

  /** A script asks for a file's path and gets it at once. So the event waits here until the shell has told. */
  async function holdUntilPathsAreKnown(event, files, copy) {
    const { target } = event;
    event.stopImmediatePropagation();
    shellSide.pickedFiles = files;
    const paths = await toShell({ kind: 'file-paths', count: files.length });
    for (const [index, file] of files.entries()) filePaths.set(file, paths[index]);
    target.dispatchEvent(copy);
  }
}
