/** The GitHub addresses that a user may paste. Requests go elsewhere: to the hosts in `services`. */

import { SHIPPED_SERVICES } from '../../core/service-settings.ts';
import type { SkillSource } from '../format/skill-format.ts';
import { encodePath, percentDecoded } from './paths.ts';

export interface RepoLink {
  kind: 'repo' | 'tree' | 'blob';
  owner: string;
  repo: string;
  /** Empty, like the path, in a link to the repository itself. */
  ref: string;
  path: string;
  url: string;
}

export interface GistLink {
  kind: 'gist';
  /** Empty when the link names no user. */
  owner: string;
  gistId: string;
  url: string;
}

export type SkillLink = RepoLink | GistLink;

const { githubWeb, githubRaw, githubGist, githubGistRaw } = SHIPPED_SERVICES;
const hostOf = (origin: string) => new URL(origin).hostname;
const REPO_NAME = /^[\w.-]+$/;

export function repoLink(kind: RepoLink['kind'], owner: string, repo: string, ref = '', path = ''): RepoLink {
  // Escaped, because a skill keeps its source only under an address without blanks.
  const inside = kind === 'repo' ? [] : [kind, encodeURIComponent(ref), encodePath(path)];
  return { kind, owner, repo, ref, path, url: [githubWeb, owner, repo, ...inside].filter(Boolean).join('/') };
}

function linkInside(
  kind: 'tree' | 'blob',
  owner: string,
  repo: string,
  rest: readonly string[],
): RepoLink | null {
  const ref = percentDecoded(rest[0] ?? '')?.trim();
  const path = rest
    .slice(1)
    .flatMap((segment) => (percentDecoded(segment) ?? segment).split('/'))
    .filter((segment) => segment && segment !== '.')
    .join('/');
  if (!ref || ref.includes('..') || (kind === 'blob' && !path)) return null;
  return repoLink(kind, owner, repo, ref, path);
}

function parseWebPath([owner = '', name = '', kind, ...rest]: readonly string[]): RepoLink | null {
  const repo = name.replace(/\.git$/i, '');
  if (!REPO_NAME.test(owner) || !REPO_NAME.test(repo)) return null;
  if (kind === undefined) return repoLink('repo', owner, repo);
  return kind === 'tree' || kind === 'blob' ? linkInside(kind, owner, repo, rest) : null;
}

function parseRawPath([owner = '', repo = '', ...rest]: readonly string[]): RepoLink | null {
  const isFullRef = rest.length >= 4 && rest[0] === 'refs' && (rest[1] === 'heads' || rest[1] === 'tags');
  return linkInside('blob', owner, repo, isFullRef ? rest.slice(2) : rest);
}

function parseGistPath(segments: readonly string[]): GistLink | null {
  const gistId = segments.find((segment) => /^[0-9a-f]{20,}$/i.test(segment));
  if (!gistId) return null;
  const owner = segments[0] === gistId ? '' : (segments[0] ?? '');
  return { kind: 'gist', owner, gistId, url: [githubGist, owner, gistId].filter(Boolean).join('/') };
}

export function parseSkillLink(pasted: string): SkillLink | null {
  const text = pasted.trim();
  const address = /^[a-z]+:\/\//i.test(text) ? text : `https://${text}`;
  if (!URL.canParse(address)) return null;
  const { protocol, hostname, pathname } = new URL(address);
  if (protocol !== 'https:' && protocol !== 'http:') return null;
  const host = hostname.replace(/^www\./, '');
  const segments = pathname.split('/').filter(Boolean);
  if (host === hostOf(githubWeb)) return parseWebPath(segments);
  if (host === hostOf(githubRaw)) return parseRawPath(segments);
  return host === hostOf(githubGist) || host === hostOf(githubGistRaw) ? parseGistPath(segments) : null;
}

export function describeLink(link: SkillLink | null): string {
  if (!link) return '';
  if (link.kind !== 'gist') return `${hostOf(githubWeb)}/${link.owner}/${link.repo}`;
  return [hostOf(githubGist), link.owner, link.gistId.slice(0, 8)].filter(Boolean).join('/');
}

export function linkFromSource(source: SkillSource | undefined): SkillLink | null {
  return source ? parseSkillLink(source.url) : null;
}
