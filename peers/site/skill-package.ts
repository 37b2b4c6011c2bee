/** The skills that ship with the account, as the edge hands them out. */

export const PACKAGE_VERSION = '2026.11.2';

function skill(name: string, description: string, body: string): string {
  return `---\nname: ${name}\ndescription: ${description}\n---\n\n${body}\n`;
}

export const PACKAGE_FILES: Readonly<Record<string, string>> = {
  '.claude/skills/roblox-vfx/SKILL.md': skill(
    'roblox-vfx',
    'Particles, beams and trails that read well from the camera.',
    '# Effects\n\nBuild an effect from few emitters, look at it from every side, then tune rate and lifetime.',
  ),
  '.claude/skills/roblox-playtest/SKILL.md': skill(
    'roblox-playtest',
    'Runs the game and checks a change the way a player meets it.',
    '# Playtests\n\nStart where the change shows, play it once on the server and once on the client, and take pictures.',
  ),
  '.claude/skills/roblox-ui/SKILL.md': skill(
    'roblox-ui',
    'Interfaces that fit phones, tablets and screens.',
    '# Interfaces\n\nSize by scale, keep touch targets at 44 pixels, and read [the anchor guide](anchors.md).',
  ),
  '.claude/skills/roblox-ui/anchors.md': '# Anchors\n\nAnchor a frame where it grows from.\n',
  '.claude/skills/roblox-data/SKILL.md': skill(
    'roblox-data',
    'Saves player data without losing any.',
    '# Player data\n\nWrite through UpdateAsync, save on leave and on close, and never trust the client.',
  ),
};
