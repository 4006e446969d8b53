import { provide, type ServerFeature } from '#core/server/feature.ts';
import { systemPrograms, systemProgramsOver, type Ran } from '#core/server/platform/system-programs.ts';

export interface ProgramCall {
  program: string;
  /** For a script, what its `run` handler is given. */
  args: readonly string[];
  script?: string;
}

export interface ProgramsStandIn {
  /** Goes last into the list of a test's features. */
  feature: ServerFeature;
  calls: ProgramCall[];
}

/** A computer that has these programs and no others. Each gives what it prints, or how it failed. */
export function imitatePrograms(
  programs: Record<string, (call: ProgramCall) => string | Ran | Promise<string | Ran>>,
  platform = 'darwin',
): ProgramsStandIn {
  const calls: ProgramCall[] = [];
  async function run(program: string, args: readonly string[]): Promise<Ran> {
    const isScript = program === 'osascript' && args[4] === '--';
    const call = isScript ? { program, args: args.slice(5), script: args[3] ?? '' } : { program, args };
    calls.push(call);
    const said = (await programs[program]?.(call)) ?? { ok: false, why: 'missing', error: `${program} is not on this computer.` };
    return typeof said === 'string' ? { ok: true, stdout: said } : said;
  }
  return { calls, feature: { services: [provide(systemPrograms, () => systemProgramsOver(run, platform))] } };
}
