import { address, cloudPaths } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import '#core/shared/self.ts';
import type { TransportMode } from './config.ts';

/** The built-in backend's addresses are not among them: they are the cloud's, and `address` knows them. */
export const TRANSPORT_DEFAULTS = {
  mode: 'firebase',
  firebaseDbUrl: '',
  firebaseAuth: '',
  supabaseUrl: '',
  supabaseAnonKey: '',
  supabaseTable: 'transport',
  sheetUrl: '',
  hubUrl: '',
} as const;

const storedAs = { sheetUrl: 'shareSheetUrl', hubUrl: 'shareHubUrl' } as const;
type Setting = Exclude<keyof typeof TRANSPORT_DEFAULTS, 'mode'>;

export function _tdef(config: Config, setting: Setting): string {
  const key = setting === 'sheetUrl' || setting === 'hubUrl' ? storedAs[setting] : setting;
  const value = config[key]?.trim() || TRANSPORT_DEFAULTS[setting];
  return setting.endsWith('Url') ? value.replace(/\/+$/, '') : value;
}

export function _transportMode({ shareTransport }: Config): TransportMode {
  return shareTransport || TRANSPORT_DEFAULTS.mode;
}

export function _transportProxyUrl(config: Config): string {
  return address(config, 'transportProxyUrl');
}

/** The database that stands behind the relay. */
export function builtInDatabase(config: Config): string {
  const relay = _transportProxyUrl(config);
  return relay.endsWith(cloudPaths.transportProxyUrl)
    ? relay.slice(0, -cloudPaths.transportProxyUrl.length) + cloudPaths.firebaseDbUrl
    : '';
}

/** Whether this install reads and writes the hub itself. The built-in database opens only to its secret, or through the relay. */
export function _transportDirect(config: Config): boolean {
  if (!config.shareTransport) return false;
  if (config.shareTransport !== 'firebase' || _tdef(config, 'firebaseAuth')) return true;
  return _tdef(config, 'firebaseDbUrl').toLowerCase() !== builtInDatabase(config).toLowerCase();
}

const addressSetting = { firebase: 'firebaseDbUrl', supabase: 'supabaseUrl', sheet: 'sheetUrl', hub: 'hubUrl' } as const;

/** The address of the backend of the chosen mode. */
export function backendAddress(config: Config): string {
  return _tdef(config, addressSetting[_transportMode(config)]);
}

/** Whether records can travel: a backend is known, and this install has an address that the backend takes. */
export function _transportActive(config: Config): boolean {
  if (!config.userEmail?.trim()) return false;
  if (_transportDirect(config)) return backendAddress(config) !== '';
  return Boolean(config.appToken && (_transportProxyUrl(config) || backendAddress(config)));
}
