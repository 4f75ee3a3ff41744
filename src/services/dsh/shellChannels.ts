// The channels between page and host for the window, updates, downloads and the sidebar browser. Each entry assigns a
// channel to a method that the page can call.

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

/** The channels of messages that the host sends unasked. The keys are the page's methods for receiving them. */
export const SHELL_PUSH_CHANNELS = {
  onWindowChrome: 'desktop:window-chrome',
  onOpenInWindow: 'desktop:open-in-window',
  'updates.onState': 'desktop:update:state',
  onDownloadSaved: 'morvelin:download-saved',
  'browserGuest.onOpenRequested': 'morvelin:browser-open-requested',
} as const;
