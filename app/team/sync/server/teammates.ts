import '../shared/config.ts';
import type { App } from '#core/server/app.ts';
import type { Teammates } from './door.ts';
import { _orgFnCall, type OrgMember } from './org-function.ts';

const readEveryMs = 300_000;
const longest = 90;

export function makeTeammates(app: App): Teammates {
  let names = new Map<string, string>();
  let members: Record<string, OrgMember> = {};
  let readAt = -Infinity;
  let reading: Promise<void> | undefined;

  /** An answer without names leaves those that are known. */
  async function readMembers(): Promise<void> {
    const { claimedOrgId, orgId } = app.loadConfig();
    const organization = String(claimedOrgId || orgId || '').trim();
    if (!organization) return;
    const { org } = await _orgFnCall(app, 'Read the names of the members of your organization', 'get', { orgId: organization });
    members = org?.members ?? members;
    const read = Object.entries<OrgMember>(org?.members ?? {}).map(([id, { name }]) => [id, shorten(name)] as const);
    const named = read.filter(([, name]) => name);
    if (named.length) names = new Map(named);
  }
  async function nameOnCompanies(installId: string): Promise<string> {
    const fields = ['createdByInstallId', 'createdBy'] as const;
    await app.store.findLiteWarm('company', fields);
    return shorten(app.store.findLite('company', fields).find((row) => row.createdByInstallId === installId && row.createdBy)?.createdBy);
  }
  function lately(): Promise<void> | undefined {
    if (app.now() - readAt > readEveryMs) {
      readAt = app.now();
      reading = readMembers().catch(() => {});
    }
    return reading;
  }
  return {
    knownMembers() {
      void lately();
      return members;
    },
    async members() {
      await lately();
      return members;
    },
    async _fcNameOf(installId) {
      if (!installId) return '';
      await lately();
      return names.get(installId) || nameOnCompanies(installId);
    },
  };
}

function shorten(name: unknown): string {
  return String(name ?? '')
    .trim()
    .slice(0, longest);
}
