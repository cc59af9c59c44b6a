import type { VimblyPost } from '@common/wire/vimbly';
import { expect, it } from 'vitest';
import { hasSamePicture } from './merge-posts';

it('counts a post as changed only if its picture changes', () => {
  const post = (mediaSettings: object) =>
    ({
      format: 'Reel',
      sections: [{ type: 'Media', data: { mediaList: [{ mediaSettings }] } }],
    }) as unknown as VimblyPost;
  const made = post({ duration: 4 });
  expect(hasSamePicture(made, post({ duration: 4, mediaOptionsOpen: true, isVideo: false }))).toBe(true);
  expect(hasSamePicture(made, post({ duration: 5 }))).toBe(false);
});
