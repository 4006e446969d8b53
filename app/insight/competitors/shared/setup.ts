import type { TableName } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

interface Done {
  ok: true;
}
interface Which {
  type: TableName;
  id: string;
}
export interface CompetitorRow extends Which {
  name: string;
  website: string;
  /** How many fields of its profile hold something, of how many. */
  filled: number;
  of: number;
  researchedDate: string;
}
export interface WebStatus {
  can: boolean;
  /** Why not; empty when it can. */
  why: string;
}
export interface Overview extends Done {
  types: TableName[];
  /** The emptiest profiles first. */
  competitors: (CompetitorRow & { researchSources: number; dealsFaced: number; docs: number })[];
  /** Names worth adding, with where and how often they were met. */
  suggest: { name: string; from: string[]; n: number }[];
  web: WebStatus;
  keys: string[];
}
const path = '/api/competitors/setup';
export const competitorSetup: Route<object, Overview> = route('GET', path);
/** One that is on file already is not added twice. */
export const addCompetitor: Route<{ name: string; type?: string; website?: string }, Done & Which & { name: string; existed: boolean }> =
  route('POST', `${path}/add`);

export interface Sources extends Done {
  competitor: CompetitorRow;
  docs: { id: string; filename: string; linked: boolean; read: boolean; from: string }[];
  /** Other files of the user's that mention it, with the record that each stands on. */
  yourFiles: { id: string; filename: string; on: string; ownerName: string; inName: boolean }[];
  notes: number;
  /** Pages of its website worth reading. */
  pages: { url: string; why: string }[];
  web: WebStatus;
}
export const competitorSources: Route<Which, Sources> = route('GET', `${path}/sources`);
/** Reads one public page and files it on the competitor. */
export const readCompetitorPage: Route<Which & { url: string }, Done & { title: string; url: string; chars: number }> = route(
  'POST',
  `${path}/url`,
);
export const attachToCompetitor: Route<Which & { docIds: string[] }, Done & { attached: number }> = route('POST', `${path}/attach`);
