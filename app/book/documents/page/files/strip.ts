/** The row of figures at the head of the Files page, for all accounts or for the one group that is open. */
import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, icon, type IconKey } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { _formatBytes, _zvFileWhen } from '../../shared/file-tree.ts';
import { countFile, type FileSum, noFiles } from '../../shared/file-sum.ts';
import { type FileGroup, type GroupHead, unmatchedKey } from '../../shared/files.ts';
import { openVault } from '../../shared/vault.ts';
import { tell } from '../tell.ts';

interface Tile {
  label: string;
  value: string;
  line: string;
  hot?: boolean;
  /** Where there is little room, this one is cut first. */
  yields?: boolean;
}

const tileHtml = ({ label, value, line, hot, yields }: Tile): Html =>
  html`<div class="${hot ? 'hot' : yields ? 'yields' : ''}"><span class="k cut" title="${label}">${label}</span><b class="cut">${value}</b><span class="k cut" title="${line}">${line}</span></div>`;

function stripHtml(mark: IconKey, name: string, line: Html | string, tiles: (Tile | false)[], action: Html | false): Html {
  return html`<section id="zvFilesStrip" aria-label="Files at a glance">
    <div>${icon(mark)}<span class="two"><span class="cut" title="${name}">${name}</span><span class="cut">${line}</span></span></div>
    ${tiles.flatMap((tile) => tile || []).map(tileHtml)}${action}</section>`;
}

const latestTile = ({ latest, latestName }: FileSum): Tile => ({
  label: 'Latest',
  value: _zvFileWhen(latest).short || 'None',
  line: latestName,
  yields: true,
});

/** The most frequent first. */
function kindsOf({ kinds }: FileSum): [string, number][] {
  return Object.entries(kinds).toSorted(([a, many], [b, more]) => more - many || a.localeCompare(b));
}

function kindsTile(sum: FileSum): Tile | false {
  const [value, ...others] = kindsOf(sum).map(([label, count]) => counted(count, label.replace(/s$/, ''), label));
  return value ? { label: 'Kinds', value, line: others.join(' · '), yields: true } : false;
}

const sizeTile = ({ size }: FileSum): Tile | false => size > 0 && { label: 'Size', value: _formatBytes(size), line: 'all together' };

const openAll = (): Html =>
  button({
    label: 'Show folder on computer',
    icon: 'folderopen',
    small: true,
    press: call('_vaultOpenFolder', 'company'),
    more: { title: 'Open the Companies documents folder on this computer' },
  });

const left = ({ n, filed }: FileSum): string => `${n - filed} still only in mail`;

export interface Landing {
  byCo: { [key: string]: GroupHead };
  /** The keys of the groups to tell of. */
  accounts: string[];
  archived: string[];
  sum: FileSum;
}

/** For all accounts at once. */
export function _zvFilesStrip({ byCo, accounts, archived, sum }: Landing): Html {
  const toFile = accounts.includes(unmatchedKey) ? (byCo[unmatchedKey]?.count ?? 0) : 0;
  const across = `across ${counted(accounts.filter((key) => key !== unmatchedKey).length, 'account')}`;
  const tiles = [
    { label: 'Files', value: sum.n.toLocaleString('en'), line: across + (archived.length ? ` · ${archived.length} archived` : '') },
    {
      label: 'To file',
      value: toFile ? counted(toFile, 'file') : 'None',
      line: toFile ? 'not matched to an account' : 'everything has an account',
      hot: toFile > 0,
    },
    {
      label: 'In account folders',
      value: sum.filed.toLocaleString('en'),
      line: !sum.n ? '' : sum.filed === sum.n ? 'all saved to a folder' : left(sum),
    },
    latestTile(sum),
    kindsTile(sum),
    sizeTile(sum),
  ];
  return stripHtml('paperclip', 'Files', 'Every attachment from your email, sent and received', tiles, openAll());
}

function lineOf({ key, companyId, isFolder, isOrg }: FileGroup): Html | string {
  if (companyId)
    return html`<button type="button" class="files-account" onclick="${call('openCompanyById', companyId)}">Open the account</button>`;
  if (key === unmatchedKey) return 'Not matched to an account yet';
  return isFolder ? 'A folder of your own' : isOrg ? 'Owned by your organization' : 'Files';
}

/** For the one group that is open. */
export function _zvFilesStripDrill(group: FileGroup): Html {
  const { key, name, companyId, files } = group;
  const sum = noFiles();
  for (const file of files) countFile(sum, file);
  const kinds = kindsOf(sum);
  const senders = new Set(files.flatMap(({ from }) => from?.trim().toLowerCase() || []));
  const saved = { label: 'In the account folder', value: sum.filed.toLocaleString('en') };
  const tiles = [
    { label: 'Files', value: sum.n.toLocaleString('en'), line: kinds.length > 1 ? `${kinds.length} types` : (kinds[0]?.[0] ?? '') },
    Boolean(companyId) && { ...saved, line: sum.filed === sum.n ? 'all saved' : left(sum), hot: sum.filed < sum.n },
    latestTile(sum),
    kindsTile(sum),
    senders.size > 0 && { label: 'From', value: counted(senders.size, 'sender'), line: '' },
    sizeTile(sum),
  ];
  const open =
    companyId &&
    button({
      label: 'Show folder on computer',
      icon: 'folderopen',
      small: true,
      press: call('_filesRevealCoFolder', companyId),
      more: { title: 'Open this account’s documents folder on this computer' },
    });
  return stripHtml(companyId ? 'building' : 'folder', name, lineOf(group), tiles, open || (key === unmatchedKey && openAll()));
}

/** Opens an account's documents folder on the computer. */
export async function _filesRevealCoFolder(companyId: string): Promise<void> {
  const answer = await ask(openVault, { companyId });
  if (answer.ok) tell.done('Opened in Finder', answer.root);
  else tell.failed('Could not open the folder', answer.error);
}
