// The two switches of the citation gate. Each is set by an environment variable. If the variable is missing or invalid,
// `devDefault` decides.
import { ownValue } from '../simpleValues.ts';

export const CITATION_GATE_FLAG_ENV = 'MORVELIN_DSH_CITATION_GATE';
export const CITATION_GATE_DEGRADE_FLAG_ENV = 'MORVELIN_DSH_CITATION_GATE_DEGRADE';

type Environment = Readonly<Record<string, string | undefined>>;

const SWITCH_VALUES: Readonly<Record<string, boolean>> = { '1': true, true: true, '0': false, false: false };

function createSwitchReader(variableName: string) {
  return (env: Environment = process.env, { devDefault }: { readonly devDefault?: boolean } = {}): boolean =>
    ownValue(SWITCH_VALUES, env[variableName]?.trim()) ?? devDefault === true;
}

export const resolveCitationGateEnabled = createSwitchReader(CITATION_GATE_FLAG_ENV);
export const resolveCitationGateDegradeEnabled = createSwitchReader(CITATION_GATE_DEGRADE_FLAG_ENV);
