// A stand-in for the agent engine, with the same interface: it can create a profile, prints a line when it is ready,
// and offers commands and streams. It loads plug-ins and calls the model.
import { parseArgs } from 'node:util';
import { hasLaunchFault } from './faults.ts';
import { occupyHome } from './homeLock.ts';
import { initialiseProfile, loadProfile } from './profile.ts';
import { startServer } from './server.ts';

const { values } = parseArgs({
  // Drops empty arguments. If the engine is packaged as a single program, the host passes an empty first argument.
  args: process.argv.slice(2).filter((argument) => argument !== ''),
  options: {
    profile: { type: 'string', default: 'default' },
    'from-default-profile': { type: 'string' },
    'no-open': { type: 'boolean' },
    port: { type: 'string', default: '0' },
    help: { type: 'boolean' },
  },
});
const home = process.env.DSH_HOME;
if (!home) throw new Error('DSH_HOME is not set');

if (hasLaunchFault('print-environment')) {
  console.log(JSON.stringify(process.env));
  console.error(process.env);
}

if (values['from-default-profile']) {
  if (hasLaunchFault('slow-profile')) await new Promise((resolve) => setTimeout(resolve, 3_600_000));
  if (!initialiseProfile(home, values.profile)) {
    console.error(`profile ${values.profile} already exists`);
    process.exitCode = 1;
  }
} else {
  if (hasLaunchFault('exit-at-once')) process.exit(3);
  process.on('SIGTERM', () => {
    if (!hasLaunchFault('ignore-sigterm')) process.exit(0);
  });
  // Exits if the host is killed, because nobody else would stop this process. If the host was killed before this line,
  // `ppid` doesn't change any more, but writing to the closed output fails.
  const hostPid = process.ppid;
  const exitWithoutHost = () => hasLaunchFault('outlive-host') || process.exit(1);
  setInterval(() => process.ppid !== hostPid && exitWithoutHost(), 1000).unref();
  process.stdout.on('error', exitWithoutHost);
  if (!(await occupyHome(home))) {
    console.error(`another engine is at work in ${home}`);
    process.exit(1);
  }
  const address = await startServer(home, await loadProfile(home, values.profile), Number(values.port));
  if (!hasLaunchFault('never-ready')) console.log(`dsh web: ${address}`);
}
