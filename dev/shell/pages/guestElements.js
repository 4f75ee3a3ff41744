// Runs in the page of a window. Gives its <webview> elements the methods and events of Electron that the application
// uses. The embedded web page is a separate page in the browser, and the element shows a picture of it.
// biome-ignore lint/correctness/noUnusedVariables: used by the script that follows this one.
function watchGuestElements(toShell) {
  const elements = new Map();
  let elementCount = 0;

  function trackElement(element) {
    const id = ++elementCount;
    const tell = (action, url) => toShell({ kind: 'guest', id, action, url });
    const address = element.src ?? element.getAttribute('src') ?? '';
    const attributes = {
      partition: element.partition ?? element.getAttribute('partition') ?? '',
      src: address,
    };
    const { offsetWidth: width, offsetHeight: height } = element;
    elements.set(id, element);
    Object.defineProperty(element, 'src', { get: () => address, set: (url) => tell('load', url) });
    element.loadURL = (url) => tell('load', url);
    element.reload = () => tell('reload');
    element.goBack = () => tell('back');
    element.goForward = () => tell('forward');
    toShell({ kind: 'guest', id, action: 'attach', attributes, size: { width, height } });
  }

  function updateElements() {
    for (const element of document.querySelectorAll('webview')) {
      if (![...elements.values()].includes(element)) trackElement(element);
    }
    for (const [id, element] of elements) {
      if (element.isConnected) continue;
      elements.delete(id);
      toShell({ kind: 'guest', id, action: 'detach' });
    }
  }
  new MutationObserver(updateElements).observe(document, { childList: true, subtree: true });

  /** Handles a message about the page of an element: a new picture of the page, or an event. */
  return ({ id, event, detail, picture }) => {
    const element = elements.get(id);
    if (!element) return;
    if (picture) element.style.background = `url(${picture}) top left / 100% no-repeat`;
    else element.dispatchEvent(Object.assign(new Event(event), detail));
  };
}
