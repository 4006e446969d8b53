import { route, type Route } from '#core/shared/route.ts';

export const WIDGET_CATEGORIES = [
  { id: 'analytics', label: 'Analytics', color: '#0ea5e9' },
  { id: 'communication', label: 'Communication', color: '#8b5cf6' },
  { id: 'data', label: 'Data', color: '#10b981' },
  { id: 'sales', label: 'Sales', color: '#f59e0b' },
  { id: 'industry', label: 'Industry', color: '#ef4444' },
  { id: 'action', label: 'Action', color: '#ec4899' },
  { id: 'display', label: 'Display', color: '#64748b' },
] as const;

/** A setting that a widget offers. */
export interface WidgetSetting {
  key: string;
  label: string;
  type: 'boolean' | 'select' | 'number' | 'text';
  options?: (string | { value: string; label: string })[];
  default?: unknown;
}
/** A small feature of record pages or the dashboard that the user switches on and sets up. */
export interface WidgetDefinition {
  id: string;
  name: string;
  description: string;
  /** An SVG path in a box of 24 by 24. */
  icon: string;
  category: (typeof WIDGET_CATEGORIES)[number]['id'];
  /** Record types, or `*` for any. */
  appliesTo: string[];
  /** Where it shows by default, such as `company-card` or `dashboard`. */
  position: string;
  author: string;
  version: string;
  /** What must be there before it can be used. */
  requires: { apiKey?: string; package?: string; env?: string };
  defaultConfig: { [key: string]: unknown };
  configSchema?: WidgetSetting[];
  status: 'stable' | 'beta' | 'coming-soon';
}

export const BUILTIN_WIDGETS: readonly WidgetDefinition[] = [
  {
    id: 'lighthouse',
    name: 'Website audit',
    description: 'Grades a company’s website for speed, access, good practice and search, and keeps each result on its page.',
    icon: 'M12 3l4 5-1 13H9L8 8l4-5zM8 8h8M4 6l3 2M20 6l-3 2',
    category: 'analytics',
    appliesTo: ['company'],
    position: 'company-card',
    author: 'zovira',
    version: '1.0.0',
    requires: {},
    defaultConfig: { strategy: 'mobile' },
    configSchema: [
      {
        key: 'strategy',
        label: 'Device',
        type: 'select',
        options: [
          { value: 'mobile', label: 'Mobile' },
          { value: 'desktop', label: 'Desktop' },
        ],
        default: 'mobile',
      },
    ],
    status: 'stable',
  },
];

export interface WidgetFilter {
  category?: string;
  status?: string;
  /** A record type. */
  appliesTo?: string;
}

export function listWidgets({ category, status, appliesTo }: WidgetFilter = {}): WidgetDefinition[] {
  return BUILTIN_WIDGETS.filter(
    (one) =>
      (!category || one.category === category) &&
      (!status || one.status === status) &&
      (!appliesTo || one.appliesTo.some((type) => type === '*' || type === appliesTo)),
  );
}

export function getWidgetDef(id: string): WidgetDefinition | undefined {
  return BUILTIN_WIDGETS.find((one) => one.id === id);
}

/** A widget as this install has it. */
export interface Widget extends WidgetDefinition {
  enabled: boolean;
  /** The user's settings, over the widget's own. */
  config: { [key: string]: unknown };
}
export const widgetList: Route<object, { ok: true; widgets: Widget[]; categories: typeof WIDGET_CATEGORIES }> = route(
  'GET',
  '/api/widgets',
);
export const toggleWidget: Route<{ id: string; enabled: boolean }, { ok: true }> = route('POST', '/api/widgets/toggle');
export const saveWidgetConfig: Route<{ id: string; config: Widget['config'] }, { ok: true }> = route('POST', '/api/widgets/config');

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    widget: BaseRecord & Partial<Pick<Widget, 'enabled' | 'config'>>;
  }
}
