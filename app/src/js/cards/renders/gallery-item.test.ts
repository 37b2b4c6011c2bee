/*
 * Checks how render galleries are cleaned, merged and repeated, and which folders may be opened.
 * The tests call the functions directly on plain timelines, without a page.
 */
import { expect, test } from 'vitest';
import type { TimelineItem } from '../../core/records.ts';
import { folderUrl } from '../../core/urls.ts';
import { isRenderFolder, sanitizeRenderGalleryImages, upsertRenderGalleryItem } from './gallery-item.ts';

// Sizes are kept as a pair, so a height of 0.5 drops the width too. An asset id of 21 digits is
// one too long. The emoji takes two units, 120 and 121, and is cut whole, not in half.
test.each([
  [
    { path: ' C:\\r\\gem.v2.png ', width: '64', height: 32, asset_id: 123 },
    { name: 'gem.v2', path: 'C:\\r\\gem.v2.png', width: 64, height: 32, asset_id: '123' },
  ],
  [
    { path: '/r/.png', width: 64, height: 0.5, asset_id: '9'.repeat(21) },
    { name: '.png', path: '/r/.png' },
  ],
  [
    { path: '/a', name: `${'n'.repeat(119)}😀`, asset_id: -1, upload_error: ' no ' },
    { name: 'n'.repeat(119), path: '/a', upload_error: 'no' },
  ],
  [{ path: ' ', name: 'lost' }, undefined],
  [null, undefined],
])('an image keeps its sound fields: %j', (raw, cleaned) => {
  expect(sanitizeRenderGalleryImages([raw])[0]).toEqual(cleaned);
});

test('a later frame replaces images whole and in their places, up to 500', () => {
  const timeline: TimelineItem[] = [];
  expect(upsertRenderGalleryItem(timeline, { gallery_id: 'g', images: [{}] })).toBeNull();
  const images = [{ path: '/a', asset_id: '1' }, { path: '/b' }];
  upsertRenderGalleryItem(timeline, { gallery_id: 'g', title: 'Gems', images });
  const more = Array.from({ length: 600 }, (_, index) => ({ path: `/${index}` }));
  // The id matches once trimmed. The new "/a" replaces the old one and loses its asset id, yet
  // stays ahead of "/b".
  const change = upsertRenderGalleryItem(timeline, {
    gallery_id: ' g ',
    images: [{ path: '/c' }, { path: '/a' }, ...more],
  });
  expect(change).toMatchObject({ created: false, item: { title: 'Gems' } });
  expect(change?.item.images).toHaveLength(500);
  expect(change?.item.images.slice(0, 3)).toEqual(
    ['a', 'b', 'c'].map((name) => ({ name, path: `/${name}` })),
  );
});

test.each([
  [7, { asset_id: '1' }, false],
  [8, {}, false],
  [8, { asset_id: '1' }, true],
  [8, { upload_error: 'no' }, true],
])('%i items later, %j is repeated at the end: %s', (later, upload, isRepeated) => {
  const timeline: TimelineItem[] = [];
  upsertRenderGalleryItem(timeline, { gallery_id: 'g', images: [{ path: '/a' }, { path: '/b' }] });
  // These have no gallery id, so each adds an item. With 7 the gallery is still among the last 8;
  // with 8 it is the ninth from the end.
  for (let index = 0; index < later; index += 1)
    upsertRenderGalleryItem(timeline, { images: [{ path: '/x' }] });
  upsertRenderGalleryItem(timeline, { gallery_id: 'g', images: [{ path: '/b', ...upload }] }, 5);
  expect(timeline[0]).toMatchObject({ images: [{ path: '/a' }, { path: '/b', ...upload }] });
  expect(timeline.slice(later + 1)).toMatchObject(
    isRepeated ? [{ id: 'g-upload-5', images: [{ path: '/b' }] }] : [],
  );
});

// Refused are the renders folder itself, a step upwards, another letter case, network paths and
// relative ones.
test.each([
  ['/home/me/Quorvex/Renders/Gems #1/', 'file:///home/me/Quorvex/Renders/Gems%20%231/'],
  ['C:\\Users\\me\\Quorvex\\Renders\\Gems', 'file:///C:/Users/me/Quorvex/Renders/Gems'],
  ['/home/me/Quorvex/Renders/', null],
  ['/home/me/Quorvex/Renders/..', null],
  ['/home/me/quorvex/Renders/Gems', null],
  ['\\\\server\\Quorvex\\Renders\\Gems', null],
  ['//server/Quorvex/Renders/Gems', null],
  ['me/Quorvex/Renders/Gems', null],
])('the folder %s opens as %s', (folder, address) => {
  expect(isRenderFolder(folder) ? folderUrl(folder) : null).toBe(address);
});
