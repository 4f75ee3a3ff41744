// Entry of the host process.
import * as shell from 'electron';
import { realClock } from './common/clock.ts';
import { startApplication } from './startup/startApplication.ts';

startApplication({ shell, process, scriptDir: __dirname, clock: realClock });
