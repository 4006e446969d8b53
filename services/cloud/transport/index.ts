// Verifies the addresses that installs share as, keeps their public keys, and carries their sealed records.
// Settings: DATABASE_SECRET opens the database to direct reads and writes; OWNER_REPORT_ID is the install that reports are
// addressed to, OWNER_EMAIL the address whose keys seal them, and OWNER_SECRET lets them be pulled; SECOND_ADDRESS is another
// name of this cloud, for networks that block the first.
import { movesWithAddress, movesWithInstall, type CloudService } from '../cloud.ts';
import { database } from './database.ts';
import { devices, deviceTables } from './devices.ts';
import { keyRequests, keyRequestTables } from './key-requests.ts';
import { keys } from './keys.ts';
import { onboarding, onboardingTables, startOnboarding } from './onboarding.ts';
import { records, recordTables } from './records.ts';
import { sendTurns, sendTurnTables } from './send-turns.ts';
import { settings, settingTables } from './settings.ts';
import { signUp } from './sign-up.ts';
import { signups, signupTables } from './signups.ts';
import { team, teamTables } from './team.ts';

export const transport: CloudService = {
  tables: `
    CREATE TABLE IF NOT EXISTS transport_sent_codes (
      email TEXT PRIMARY KEY, codeHash TEXT NOT NULL, expiresAt INTEGER NOT NULL, issuedAt INTEGER NOT NULL,
      attempts INTEGER NOT NULL, asked INTEGER NOT NULL, askedSince INTEGER NOT NULL);
    CREATE TABLE IF NOT EXISTS transport_keys (
      addressKey TEXT NOT NULL, installId TEXT NOT NULL, pub TEXT NOT NULL, at TEXT NOT NULL, isDevice INTEGER NOT NULL,
      PRIMARY KEY (addressKey, installId));
    ${recordTables}${deviceTables}${signupTables}${settingTables}${onboardingTables}${keyRequestTables}${teamTables}${sendTurnTables}`,
  readdress: [
    ...['devices', 'bundles', 'intents', 'moved', 'key_requests'].map((table) => movesWithInstall(`transport_${table}`)),
    // Nobody signs up twice by getting another address, nor is welcomed again.
    'UPDATE OR REPLACE transport_signups SET email = @to WHERE email = @from AND installId = @installId',
    movesWithAddress('transport_onboarding', 'email'),
    movesWithAddress('transport_turns', 'email'),
    'DELETE FROM transport_onboarding WHERE email = @from AND NOT EXISTS (SELECT 1 FROM transport_signups WHERE email = @from)',
  ],
  endpoints: [
    ...signUp,
    ...signups,
    ...onboarding,
    ...keyRequests,
    ...settings,
    ...keys,
    ...records,
    ...devices,
    ...team,
    ...sendTurns,
    ...database,
  ],
  start: startOnboarding,
};
