import type { ThemeValues } from '#frame/themes/shared/config.ts';
import { thin } from './properties.ts';

interface Colours {
  bg: string;
  /** Bars, hover and tiles, each further from the page. */
  surfaces: [string, string, string];
  text: string;
  muted: string;
  dim: string;
  accent: string;
  green: string;
  amber: string;
  red: string;
}

function preset({ surfaces, ...colours }: Colours, more: ThemeValues = {}): ThemeValues {
  const { text, accent, green, amber, red } = colours;
  const named = Object.entries(colours).map(([name, value]) => [`--${name}`, value]);
  return {
    ...Object.fromEntries(named),
    '--surface': surfaces[0],
    '--surface2': surfaces[1],
    '--surface3': surfaces[2],
    '--border': thin(text, 10),
    '--border-bright': thin(text, 18),
    '--accent-glow': thin(accent, 20),
    '--accent-dim': thin(accent, 10),
    '--green-dim': thin(green, 12),
    '--amber-dim': thin(amber, 12),
    '--red-dim': thin(red, 12),
    ...more,
  };
}

/** Over a dark ground of their own, since the backdrop wears them on light themes too. */
const streaks = [
  'linear-gradient(112deg, transparent 8%, rgba(139, 92, 246, 0.34) 16%, transparent 25%)',
  'linear-gradient(112deg, transparent 30%, rgba(56, 189, 248, 0.2) 35%, transparent 42%)',
  'linear-gradient(112deg, transparent 52%, rgba(217, 70, 239, 0.28) 61%, transparent 68%)',
  'linear-gradient(112deg, transparent 74%, rgba(99, 102, 241, 0.36) 84%, transparent 96%)',
  'linear-gradient(#13111f, #13111f)',
];

/** Themes that come with the app. Those that suit bright rooms come last. */
export const PRESET_THEMES: Readonly<Record<string, ThemeValues>> = {
  Quorvel: preset(
    {
      bg: '#0b0a14',
      surfaces: ['#13111f', '#1d1a30', '#2a2645'],
      text: '#f1effa',
      muted: '#aba5c9',
      dim: '#736d94',
      accent: '#a78bfa',
      green: '#4ade9b',
      amber: '#f6b24a',
      red: '#ff7585',
    },
    {
      '--logo-c2': '#d946ef',
      '--shell-art': streaks.join(', '),
      '--shell-glow': 'radial-gradient(ellipse 900px 500px at 70% -20%, rgba(139, 92, 246, 0.2), transparent 60%)',
    },
  ),
  Ocean: preset({
    bg: '#07151c',
    surfaces: ['#0c1f29', '#122d3a', '#1b4050'],
    text: '#e9f5f9',
    muted: '#97b8c5',
    dim: '#5d8291',
    accent: '#4cc9f0',
    green: '#4be3a1',
    amber: '#f5b84f',
    red: '#ff7a7a',
  }),
  Rosewood: preset({
    bg: '#161014',
    surfaces: ['#20171d', '#2e2129', '#40303a'],
    text: '#f7eef3',
    muted: '#c0a9b5',
    dim: '#86707c',
    accent: '#f29ac7',
    green: '#6fdba0',
    amber: '#f2b35c',
    red: '#ff7b6e',
  }),
  Paper: preset({
    bg: '#fffdf8',
    surfaces: ['#f7f3e9', '#eee8d9', '#e3dbc8'],
    text: '#29251d',
    muted: '#605846',
    dim: '#968c76',
    accent: '#1f4fa3',
    green: '#1d7a4a',
    amber: '#8f5500',
    red: '#b3261e',
  }),
  Mist: preset({
    bg: '#ffffff',
    surfaces: ['#f1f5f7', '#e4ebef', '#d5e0e6'],
    text: '#14242c',
    muted: '#4d626d',
    dim: '#7e949f',
    accent: '#0f6875',
    green: '#18794e',
    amber: '#8f5500',
    red: '#ba2525',
  }),
};
