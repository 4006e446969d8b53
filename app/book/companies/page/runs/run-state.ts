export { _zvEnrichReport } from './report.ts';
export { _zvBulk } from './run-bar.ts';
