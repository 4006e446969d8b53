import { service, type Service } from '#core/server/feature.ts';
import type { MasterLogRow } from '../shared/master-log.ts';

export interface MasterLog {
  /** The contacts as rows of the master log, from the store or, for a book never imported into it, from the spreadsheet. */
  readMasterlog(): Promise<MasterLogRow[]>;
}
export const masterLog: Service<MasterLog> = service('contact master log');
