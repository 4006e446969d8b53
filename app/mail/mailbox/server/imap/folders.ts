import type { ImapFlow, ListResponse } from 'imapflow';
import type { App } from '#core/server/app.ts';
import type { Config } from '#core/shared/config.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { _EMAIL_PROVIDERS, _emailProviderEff } from '../../shared/providers.ts';
import type { ImapAccount } from './accounts.ts';
import { reasonOf } from './refusal.ts';

/** The folders that hold messages, each with its use as the server flags it or its name tells in any language. */
export async function _imapListFolders(client: ImapFlow): Promise<ListResponse[]> {
  return (await client.list()).filter(({ flags }) => !flags.has('\\Noselect') && !flags.has('\\NonExistent'));
}

export function folderFor(folders: ListResponse[], use: '\\Sent' | '\\Trash' | '\\Archive' | '\\All' | '\\Junk'): string | undefined {
  return folders.find(({ specialUse }) => specialUse === use)?.path;
}

/**
 * What mail programs put aside, in folders of their own language: beside the server's "Trash", Outlook makes its own "Gelöschte
 * Elemente". A folder that was deleted lies below them.
 */
const putAside = rawLines`
  drafts?|spam|junk(?: ?e-?mail)?|trash|bin|deleted.*|sent.*|bulk(?: mail)?|clutter|
  entwürfe|papierkorb|(?:gesendete?|gelöschte?)(?: (?:elemente|objekte|nachrichten))?|junk-e-mail|unerwünscht(?:e (?:werbung|e-mails?))?|
  brouillons|corbeille|(?:éléments |messages )?(?:envoyés|supprimés)|(?:courrier )?indésirables?|
  borradores|papelera|(?:elementos |mensajes )?(?:enviados|eliminados)|correo no deseado|
  bozze|cestino|(?:posta )?(?:inviata|eliminata|indesiderata)|
  concepten|prullenbak|(?:verzonden|verwijderde)(?: (?:items|berichten))?|ongewenste e-?mail|
  utkast|kladder|skräppost|søppelpost|uønsket e-?post|(?:sendte?|slettede?|skickat|skickade|borttaget|borttagna)(?: (?:elementer|objekt|post))?
`;

/** Folders of mail programs and servers, which no user made. */
const _IMAP_SYSTEM_FOLDERS = new RegExp(
  `^(?:${[
    String.raw`inbox|\[(?:gmail|google mail)\](?:/.*)?`,
    `(?:inbox[/.])?(?:archives?|archiv|(?:${putAside})(?:[/.].*)?)`,
    'outbox|templates|notes|calendar|contacts|journal|tasks|chats?|conversation history|sync issues(?:[/.].*)?|rss.*',
    'postausgang|vorlagen|notizen|kalender|kontakte|aufgaben|aufgezeichnete unterhaltungen|synchronisierungsprobleme.*|spamverdacht',
    'boîte d.envoi|modèles|calendrier|tâches|historique des conversations|problèmes de synchronisation.*|flux rss',
    rawLines`
      bandeja de salida|calendario|contactos|tareas|notas|posta in uscita|contatti|attività|postvak uit|agenda|contactpersonen|
      taken|notities
    `,
  ].join('|')})$`,
  'i',
);

export function isUserFolder({ path, specialUse }: ListResponse): boolean {
  return !specialUse && !_IMAP_SYSTEM_FOLDERS.test(path.trim().normalize());
}

/** The Sent folder's name without asking the server. */
export function _imapSentFolder(config: Config): string {
  const provider = _emailProviderEff(config);
  if (config.imapSentFolder?.trim()) return config.imapSentFolder.trim();
  if (Object.hasOwn(_EMAIL_PROVIDERS, provider)) return _EMAIL_PROVIDERS[provider]!.sentFolder;
  // An address at Gmail is Gmail's, whatever the provider is called.
  return /.@(?:gmail|googlemail)\.com/i.test(config.gmailEmail ?? '') ? _EMAIL_PROVIDERS['gmail']!.sentFolder : 'Sent';
}

/** The Sent folder of a mailbox; asks the server once for each. */
export type SentFolders = (client: ImapFlow, account: ImapAccount, config: Config) => Promise<string>;

export function makeSentFolders(log: App['log']): SentFolders {
  const known = new Map<string, string>();
  return async function _imapSentFolderResolved(client, { email, isPrimary }, config) {
    const chosen = isPrimary && config.imapSentFolder?.trim();
    if (chosen) return chosen;
    const key = email.toLowerCase();
    if (!known.has(key)) {
      const folders = await _imapListFolders(client).catch((error: unknown) => {
        if (!client.usable) throw error;
        log(`[sync] ${email}: the folders can't be listed: ${reasonOf(error)}`);
        return [];
      });
      const listed = folderFor(folders, '\\Sent');
      const folder = listed ?? _imapSentFolder(isPrimary ? config : { gmailEmail: email });
      log(`[sync] ${email}: sent mail is in ${folder}, ${listed ? 'as the server lists it' : 'by a guess'}`);
      known.set(key, folder);
    }
    return known.get(key)!;
  };
}
