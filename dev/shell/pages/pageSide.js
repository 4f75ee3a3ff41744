// Runs in every document before the document's own scripts, and exchanges messages with the host. In the top document,
// also runs the application's preload script, which gets a stand-in for Electron from `require`.
// biome-ignore lint/correctness/noUnusedVariables: the shell adds the call to it.
function pageSide(platform, runPreloadScript) {
  const toShell = window.toShell;
  const documentId = Math.random();
  let requestCount = 0;
  const requests = new Map();
  const listeners = new Map();
  /** For each file, a placeholder that is replaced with the file's path on the way to the host. */
  const placeholdersByFile = new WeakMap();
  // Each message is handled in a separate task. So code that awaits an answer can continue before the next message is
  // handled.
  const inbox = new MessageChannel();
  inbox.port1.onmessage = ({ data }) => handleMessage(data);

  const ipcRenderer = { invoke, on: addListener, off: removeListener, removeListener };
  const contextBridge = { exposeInMainWorld };
  const webUtils = { getPathForFile: (file) => placeholdersByFile.get(file) ?? '' };

  // Used by the stand-in for Electron, and by tests that send requests without the preload script.
  const shellSide = { invoke, receive, files: new Map() };
  Object.defineProperty(window, 'shellSide', { value: shellSide });

  let tellGuestElement = null;
  if (window === window.top) {
    tellGuestElement = watchGuestElements(toShell);
    window.addEventListener('contextmenu', reportContextMenu);
    window.addEventListener('change', handlePickedFiles, true);
    window.addEventListener('drop', handleDroppedFiles, true);
    window.addEventListener('DOMContentLoaded', reportFirstPaint);
    window.addEventListener('resize', reportSize);
    const module = { exports: {} };
    runPreloadScript(() => ({ ipcRenderer, contextBridge, webUtils }), module, module.exports, { platform });
  }

  function invoke(channel, ...args) {
    const id = `${documentId}:${requestCount++}`;
    return new Promise((resolve, reject) => {
      const message = { kind: 'request', id, channel, ...pack(args) };
      requests.set(id, { resolve, reject });
      toShell(message);
    });
  }

  function addListener(channel, listener) {
    listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
  }

  function removeListener(channel, listener) {
    const others = (listeners.get(channel) ?? []).filter((other) => other !== listener);
    listeners.set(channel, others);
  }

  /** Passes the messages on in order. Resolves when the binary data of all messages has been fetched. */
  async function receive(messages) {
    for (const message of messages)
      inbox.port2.postMessage(message.bytes?.length ? await fetchBytes(message) : message);
  }

  /**
   * Fetches the binary data of a message. If this fails and the message is an answer, the request fails with the error.
   * Other messages are lost.
   */
  function fetchBytes(message) {
    const read = async (address) => new Uint8Array(await (await fetch(address)).arrayBuffer());
    return Promise.all(message.bytes.map(read)).then(
      (bytes) => ({ ...message, bytes }),
      (error) => ({ kind: 'answer', id: message.id, error: String(error) }),
    );
  }

  function handleMessage(message) {
    if (message.kind === 'guest') {
      tellGuestElement?.(message);
      return;
    }
    if (message.kind === 'push') {
      const args = unpack(message);
      for (const listener of listeners.get(message.channel) ?? []) listener({}, ...args);
      return;
    }
    const request = requests.get(message.id);
    requests.delete(message.id);
    if (message.error === undefined) request?.resolve(unpack(message));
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

  function reportFirstPaint() {
    requestAnimationFrame(() => setTimeout(() => toShell({ kind: 'painted' })));
  }

  function reportSize() {
    const { screenX, screenY, outerWidth, outerHeight } = window;
    toShell({ kind: 'resized', bounds: { x: screenX, y: screenY, width: outerWidth, height: outerHeight } });
  }

  function reportContextMenu(event) {
    const { target, clientX, clientY } = event;
    const isEnabled = (command) => document.queryCommandEnabled(command);
    const editFlags = {
      canUndo: isEnabled('undo'),
      canRedo: isEnabled('redo'),
      canCut: isEnabled('cut'),
      canCopy: isEnabled('copy'),
      canPaste: true,
      canDelete: isEnabled('delete'),
      canSelectAll: true,
    };
    const isEditable = target.isContentEditable || target.matches('input, textarea');
    const selectionText = String(getSelection());
    toShell({
      kind: 'context-menu',
      params: { x: clientX, y: clientY, isEditable, selectionText, editFlags },
    });
  }

  function handlePickedFiles({ isTrusted, target }) {
    if (isTrusted && target.type === 'file') registerFiles([...target.files]);
  }

  /** Registers dropped files, but not folders or pictures from web pages, which have no path here. */
  function handleDroppedFiles({ dataTransfer }) {
    const files = [...dataTransfer.items].filter((item) => item.webkitGetAsEntry()?.isFile);
    registerFiles(files.map((item) => item.getAsFile()));
  }

  function registerFiles(files) {
    const words = files.map((file) => {
      const placeholder = `file ${documentId}:${shellSide.files.size}`;
      shellSide.files.set(placeholder, file);
      placeholdersByFile.set(file, placeholder);
      return placeholder;
    });
    toShell({ kind: 'files', words });
  }
}
