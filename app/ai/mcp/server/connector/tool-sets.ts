import { toolList } from '#ai/tools/shared/tool.ts';
import { allowList, setAllowed } from '../../shared/allow.ts';
import { callAppTool, toolDone, usableTools } from '../../shared/app-tools.ts';
import { bookSummary } from '../../shared/book-summary.ts';
import { libraryList, packPromptList } from '../../shared/library.ts';
import { TOOLS as automations } from './automation-tools.ts';
import { TOOLS as competitors } from './competitor-tools.ts';
import { TOOLS as lists } from './list-tools.ts';
import { TOOLS as meetings } from './meeting-tools.ts';
import { TOOLS as proposals } from './proposal-tools.ts';
import { TOOLS as files } from './save-file.ts';
import type { OutsideTool, Place } from './tool.ts';
import { TOOLS as work } from './work-tools.ts';
import { TOOLS as zones } from './zone-tools.ts';

/** What the connector offers beside the app's own tools. */
export const outsideTools: OutsideTool[] = [proposals, files, work, lists, meetings, automations, competitors, zones].flat();

/** All that the connector ever asks of the app. */
export const connectorRoutes: Place[] = [
  toolList,
  usableTools,
  callAppTool,
  toolDone,
  allowList,
  // To be refused in words that tell where the switch is.
  setAllowed,
  bookSummary,
  packPromptList,
  libraryList,
  ...outsideTools.flatMap(({ presses }) => presses),
];
