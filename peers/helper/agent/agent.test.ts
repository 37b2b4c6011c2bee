import { expect, test } from 'vitest';
import { chooseJob } from './agent.ts';

test.each([
  ['add a coin counter', 'addCoinCounter'],
  ['Can you make the counter blue?', 'addCoinCounter'],
  ['How do coins work?', 'explain'],
  ['players respawn at the first checkpoint, fix it', 'fixCheckpoints'],
  ['sprint faster', 'tuneSpeed'],
  ['run a playtest', 'playtest'],
  ['model a coin in Blender', 'buildModel'],
  ['a burst effect for coins', 'buildEffect'],
  ['build a castle', 'noteIdea'],
])('%s: %s', (prompt, job) => {
  expect(chooseJob(prompt)).toBe(job);
});
