/** Local ways to two services whose hosted servers need a sign-in. What they start saves as an ordinary server. */
import { services } from '../../core/service-settings.ts';
import type { HttpMcpServer, StdioMcpServer } from '../../protocol/frames.ts';

/**
 * Everything but the vault, which has its own card and no editor.
 */
export type CustomServer = HttpMcpServer | StdioMcpServer;

export interface McpPreset {
  id: 'figma' | 'elevenlabs';
  title: string;
  sub: string;
  hint: string;
  /**
   * The starting record. Its name also decides whether the preset is still offered: a listed
   * server of that name hides the row.
   */
  server: CustomServer;
  requiredEnv: readonly { key: string; label: string }[];
  /**
   * Addresses on these hosts lead to the preset. They are not where its server runs: Figma's
   * record points to 127.0.0.1.
   */
  hosts: readonly string[];
}

export const MCP_PRESETS: readonly McpPreset[] = [
  {
    id: 'figma',
    title: 'Figma (desktop app)',
    sub: 'Use your Figma designs in chat',
    hint: 'Open the Figma desktop app, then Preferences → Enable local MCP server (needs a Dev or Full seat).',
    server: { name: 'figma', enabled: true, type: 'http', url: 'http://127.0.0.1:3845/mcp' },
    requiredEnv: [],
    hosts: [services.figmaMcpHost],
  },
  {
    id: 'elevenlabs',
    title: 'ElevenLabs',
    sub: 'Voices, sound effects and music',
    hint: `Needs uv installed (${services.uvInstallPage}).`,
    server: { name: 'elevenlabs', enabled: true, type: 'stdio', command: 'uvx', args: ['elevenlabs-mcp'] },
    requiredEnv: [{ key: 'ELEVENLABS_API_KEY', label: 'ElevenLabs API key' }],
    hosts: [services.elevenLabsMcpHost],
  },
];

/**
 * Text that isn't a full URL, such as "x.dev" without a scheme, gives an empty string.
 */
export const hostOf = (address: string): string => URL.parse(address)?.hostname.toLowerCase() ?? '';

/**
 * Hosts must be equal as a whole, so a subdomain doesn't count. The address is lowercased first,
 * which means entries in hosts have to be lowercase too.
 */
export function presetForUrl(address: string): McpPreset | null {
  const host = hostOf(address);
  return MCP_PRESETS.find(({ hosts }) => hosts.includes(host)) ?? null;
}
