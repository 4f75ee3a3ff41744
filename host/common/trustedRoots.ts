// Law firms often inspect their traffic with a root certificate of their own, which only the system's store knows.
// The runtime trusts a built-in list unless it is told to look there too.
import tls from 'node:tls';

let areSystemRootsAdded = false;

/** To be called before an HTTPS connection is made; reading the store takes some 50 ms, once. */
export function trustSystemRoots(): void {
  if (areSystemRootsAdded) return;
  areSystemRootsAdded = true;
  try {
    tls.setDefaultCACertificates([...tls.getCACertificates('default'), ...tls.getCACertificates('system')]);
  } catch (error) {
    console.warn('[startup] system root certificates not read:', error);
  }
}
