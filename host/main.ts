// The host process starts here. The application itself gets Electron, the process and the clock as parameters, so that
// tests can replace them.
import * as shell from 'electron';
import { realClock } from './common/clock.ts';
import { startApplication } from './startup/startApplication.ts';

startApplication({ shell, process, scriptDir: __dirname, clock: realClock });
