import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { App } from '#core/server/app.ts';
import { readWorkbook } from '#core/server/workbook/workbook.ts';
import type { Contact } from '../shared/contact.ts';
import type { MasterLogRow } from '../shared/master-log.ts';
import type { MasterLog } from './door.ts';

export function makeMasterLog({ store, dataDir, log }: App): MasterLog {
  async function readMasterlogUnified(xlsxPath: string): Promise<MasterLogRow[]> {
    const contacts = await store.find('contact').catch((error: Error) => {
      log(`[readMasterlogUnified] sqlite read failed, falling back to xlsx: ${error.message}`);
      return [];
    });
    if (contacts.length) return contacts.map(rowOf);
    return existsSync(xlsxPath) ? readSpreadsheet(xlsxPath) : [];
  }
  return {
    readMasterlog: () =>
      readMasterlogUnified(join(dataDir, 'contactmasterlog.xlsx')).catch((error: Error) => {
        log(`readMasterlog ERROR: ${error.stack}`);
        return [];
      }),
  };
}

function rowOf({ extra, ...contact }: Contact): MasterLogRow {
  return {
    ...extra,
    row_type: 'base',
    contact_id: contact.id,
    company_id: contact.companyId,
    first_name: contact.firstName,
    last_name: contact.lastName,
    email: contact.email,
    company: contact.company,
    url: contact.url,
    job_title: contact.jobTitle,
    linkedin_url: contact.linkedIn,
    person_state: contact.personState,
    nam: contact.nam,
    status: contact.status,
    Sequence: contact.currentSequence,
  };
}

async function readSpreadsheet(path: string): Promise<MasterLogRow[]> {
  const [headers = [], ...rows] = (await readWorkbook(path))[0]?.rows ?? [];
  const filled = rows.filter((row) => row.some((cell) => cell.trim()));
  return filled.map((row) => Object.fromEntries(headers.flatMap((header, at) => (header ? [[header, row[at] ?? '']] : []))));
}
