import type { OrgAdmin, OrgRecord, RosterPerson } from '../../shared/routes.ts';

/** The organization's own record, as last read. */
export let _orgData: OrgRecord | null = null;
/** The organization and the viewer's place in it, as last read. */
export let _orgAdminData: OrgAdmin | null = null;
/** The people of the organization, as last drawn. */
export let _orgRosterPeople: readonly RosterPerson[] = [];

export const _orgKeep = {
  record: (org: OrgRecord | null): void => void (_orgData = org),
  admin: (view: OrgAdmin | null): void => void (_orgAdminData = view),
  people: (people: readonly RosterPerson[]): void => void (_orgRosterPeople = people),
};
