// All that the stand-in backend can be asked: a line for each file, naming its subjects.
export { account, signIn } from './account.ts';
export { devices } from './devices.ts';
