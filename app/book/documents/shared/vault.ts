import { route, type Route } from '#core/shared/route.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The Documents folder, where files are kept for people to find; `~` stands for their home folder. */
    vaultRoot: string;
    /** Where it was before: a file that could not be brought along is still found there. */
    vaultFormerRoots: string[];
    /** False turns off the mirror and the decoration of the root; new documents are placed there all the same. */
    vaultEnabled: boolean;
    /** The same for the mirror of one record type. */
    vaultTypes: { [type: string]: boolean };
  }
}

/** Opens the folder in the file manager, or the one of the record type `sub` within it. */
export const openVault: Route<{ sub?: string; companyId?: string }, { ok: true; root: string }> = route('POST', '/api/vault/open');
export const vaultConfig: Route<object, { ok: true; root: string }> = route('GET', '/api/vault/config');
export const saveVaultConfig: Route<{ root: string }, { ok: true; root: string }> = route('POST', '/api/vault/config');
/** Copies every document's file into the current root. */
export const syncVault: Route<object, { ok: true; mirrored: number }> = route('POST', '/api/vault/sync');
