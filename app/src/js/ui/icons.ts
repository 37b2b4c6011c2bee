/**
 * The page's outline icons by their Lucide names: icon('trash-2', { size: 14 }).
 * A new icon is one import and one line in `ICONS`.
 */
import {
  ArrowRight,
  ArrowUp,
  ArrowUpRight,
  BookOpen,
  Box,
  Brain,
  Check,
  ChevronDown,
  ChevronRight,
  Coins,
  Copy,
  CornerDownRight,
  Download,
  Ellipsis,
  Eraser,
  FileText,
  Folder,
  FolderOpen,
  FolderPlus,
  Gem,
  Globe,
  GripVertical,
  type IconNode,
  Image,
  KeyRound,
  MessageCircle,
  MessageSquareText,
  Minus,
  Monitor,
  Pause,
  Pencil,
  Pin,
  Play,
  Plus,
  RotateCcw,
  Search,
  Server,
  Settings,
  Square,
  SquareTerminal,
  Star,
  Terminal,
  Trash2,
  TriangleAlert,
  Undo2,
  X,
  Zap,
} from 'lucide';

/** The set has no makers' marks; these are drawn in its stroke. */
const BLENDER: IconNode = [
  ['circle', { cx: 15, cy: 14, r: 6.5 }],
  ['circle', { cx: 15, cy: 14, r: 2, fill: 'currentColor' }],
  ['path', { d: 'M12.5 3.5 19 8.9M5.5 7.5H15M2 15.5l9.3-6.8' }],
];

/**
 * No shape sets a fill of its own, so the look comes from the stroke, as with the outline icons.
 */
const FIGMA: IconNode = [
  [
    'path',
    { d: 'M12 8.7h3.3a3.3 3.3 0 0 0 0-6.7H8.7a3.3 3.3 0 0 0 0 6.7H12M12 2v16.7a3.3 3.3 0 1 1-3.3-3.4H12' },
  ],
  ['path', { d: 'M8.7 8.7a3.3 3.3 0 0 0 0 6.6' }],
  ['circle', { cx: 15.3, cy: 12, r: 3.3 }],
];

/**
 * Two bars, each 3 wide and 16 high, at x 7 and x 14. They are areas and not lines, so they are
 * filled with the text colour.
 */
const ELEVENLABS: IconNode = [['path', { d: 'M7 4h3v16H7zM14 4h3v16h-3z', fill: 'currentColor' }]];

/**
 * `satisfies` checks that each value is an icon node yet keeps the exact keys, from which
 * `IconName` is made. Annotated as a plain record, the names would widen to string and a misspelt
 * one would compile.
 */
const ICONS = {
  'arrow-right': ArrowRight,
  'arrow-up': ArrowUp,
  'arrow-up-right': ArrowUpRight,
  blender: BLENDER,
  'book-open': BookOpen,
  box: Box,
  brain: Brain,
  check: Check,
  'chevron-down': ChevronDown,
  'chevron-right': ChevronRight,
  coins: Coins,
  copy: Copy,
  download: Download,
  'corner-down-right': CornerDownRight,
  elevenlabs: ELEVENLABS,
  ellipsis: Ellipsis,
  eraser: Eraser,
  figma: FIGMA,
  'file-text': FileText,
  folder: Folder,
  'folder-open': FolderOpen,
  'folder-plus': FolderPlus,
  gem: Gem,
  globe: Globe,
  'grip-vertical': GripVertical,
  image: Image,
  'key-round': KeyRound,
  'message-circle': MessageCircle,
  'message-square-text': MessageSquareText,
  minus: Minus,
  monitor: Monitor,
  pause: Pause,
  pencil: Pencil,
  pin: Pin,
  play: Play,
  plus: Plus,
  'rotate-ccw': RotateCcw,
  search: Search,
  server: Server,
  settings: Settings,
  square: Square,
  'square-terminal': SquareTerminal,
  star: Star,
  terminal: Terminal,
  'trash-2': Trash2,
  'triangle-alert': TriangleAlert,
  'undo-2': Undo2,
  x: X,
  zap: Zap,
} as const satisfies Record<string, IconNode>;

/**
 * Follows the table by itself: a new line there is a new permitted name.
 */
export type IconName = keyof typeof ICONS;

export interface IconOptions {
  /** Pixels; 16 unless given. */
  size?: 12 | 14 | 16 | 18;
  /** Filled, for what is on (star, pin, bolt) and for play. */
  solid?: boolean;
  /** Further classes. */
  class?: string;
}

/**
 * Elements need this namespace to be drawn; made with `document.createElement`, they would be
 * unknown HTML elements.
 */
const SVG = 'http://www.w3.org/2000/svg';

/**
 * Size 16 adds no class, as it is the default, and empty parts are dropped: `{ size: 14, solid:
 * true }` gives 'i i-14 solid', and no options give 'i'.
 */
function classOf({ size = 16, solid = false, class: extra = '' }: IconOptions): string {
  return ['i', size === 16 ? '' : `i-${size}`, solid ? 'solid' : '', extra].filter(Boolean).join(' ');
}

/** Decoration only: the control around it carries the name. */
export function icon(name: IconName, options: IconOptions = {}): SVGSVGElement {
  const svg = document.createElementNS(SVG, 'svg');
  // The `className` of an SVG element is an object and not a string, so the class goes in as an
  // attribute.
  svg.setAttribute('class', classOf(options));
  // The shapes' coordinates count on this 24 by 24 grid, whatever size the icon is shown at.
  svg.setAttribute('viewBox', '0 0 24 24');
  svg.setAttribute('aria-hidden', 'true');
  // A node is a list of pairs, a tag and its attributes. New elements are made on each call, so
  // one icon can stand in many places.
  for (const [tag, attributes] of ICONS[name]) {
    const shape = document.createElementNS(SVG, tag);
    for (const [attribute, value] of Object.entries(attributes)) shape.setAttribute(attribute, String(value));
    svg.append(shape);
  }
  return svg;
}
