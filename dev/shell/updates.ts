// What the update client needs of the shell: requests to its feed, and the shell's own updater, which it tells before it
// quits the application.
import { EventEmitter } from 'node:events';
import { request as httpRequest, type RequestOptions } from 'node:http';
import { request as httpsRequest } from 'node:https';

export const net = {
  request: (options: RequestOptions) =>
    options.protocol === 'http:' ? httpRequest(options) : httpsRequest(options),
};

export const autoUpdater = new EventEmitter();
