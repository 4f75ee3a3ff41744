// The parts of Electron that the update client uses: `net` sends requests to the update server, and `autoUpdater` gets
// an event before the client quits the application.
import { EventEmitter } from 'node:events';
import { request as httpRequest, type RequestOptions } from 'node:http';
import { request as httpsRequest } from 'node:https';

export const net = {
  request: (options: RequestOptions) =>
    options.protocol === 'http:' ? httpRequest(options) : httpsRequest(options),
};

export const autoUpdater = new EventEmitter();
