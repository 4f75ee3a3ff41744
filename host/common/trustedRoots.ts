// Makes Node trust the root certificates that are installed on the computer. Some law firms inspect their HTTPS traffic
// with a certificate of their own, which isn't in Node's built-in list.
import tls from 'node:tls';

let areSystemRootsAdded = false;

/**
 * Call this before opening an HTTPS connection. The certificates are loaded only at the first call, which takes a
 * moment.
 */
export function trustSystemRoots(): void {
  if (areSystemRootsAdded) return;
  areSystemRootsAdded = true;
  try {
    tls.setDefaultCACertificates([...tls.getCACertificates('default'), ...tls.getCACertificates('system')]);
  } catch (error) {
    console.warn('[startup] system root certificates not read:', error);
  }
}
