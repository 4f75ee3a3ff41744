// The page's way to the window around it, to updates, downloads and the sidebar browser: each method of its objects with
// the channel that carries it. The page's bridge and the host both take the names from here.

export const SHELL_CHANNELS = {
  getVersion: 'desktop:getVersion',
  getWindowChrome: 'desktop:getWindowChrome',
  setWindowAppearance: 'desktop:setWindowAppearance',
  openExternal: 'desktop:openExternal',
  'closeBehavior.get': 'desktop:closeBehavior:get',
  'closeBehavior.set': 'desktop:closeBehavior:set',
  'updates.getState': 'desktop:update:getState',
  'updates.check': 'desktop:update:check',
  'updates.download': 'desktop:update:download',
  'updates.install': 'desktop:update:install',
  'browserGuest.acquire': 'morvelin:browser-guest-acquire',
  'browserGuest.release': 'morvelin:browser-guest-release',
} as const;

/** What the host tells the page unasked, by the method that listens to it. */
export const SHELL_PUSH_CHANNELS = {
  onWindowChrome: 'desktop:window-chrome',
  onOpenInWindow: 'desktop:open-in-window',
  'updates.onState': 'desktop:update:state',
  onDownloadSaved: 'morvelin:download-saved',
  'browserGuest.onOpenRequested': 'morvelin:browser-open-requested',
} as const;
