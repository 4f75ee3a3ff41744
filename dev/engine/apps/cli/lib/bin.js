// Where the host looks for the engine's entry script.
import '../../../main.ts';
