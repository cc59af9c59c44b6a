/*
 * Draws one real video through the render service and compares its length with the length that the
 * template promises.
 */
import { templateDuration, templates } from '@common/posts/templates';
import { ALL_FORMATS, BufferSource, Input } from 'mediabunny';
import { expect, it } from 'vitest';
import { World } from '../../world';
import { render } from './render-service';

it('draws a long video to its end', { timeout: 120_000 }, async () => {
  const squad = templates.find(({ kind, format }) => kind === 'squad' && format === 'Post')!;
  const players = Array.from({ length: 11 }, (_, place) => ({
    elements: [{ name: `PlayerName${place}`, text: 'Wren' }],
  }));
  const modifications = { 'Players.elements': players, 'Players.duration': 8 };
  // The small width keeps each frame cheap to draw and encode.
  const job = { template_id: squad.id, output_format: 'mp4' as const, max_width: 60, modifications };
  const source = new BufferSource(await render(new World(), job));
  const film = new Input({ formats: ALL_FORMATS, source });
  // Zero digits of precision accept a difference below half a second, because a video has a whole
  // number of frames.
  expect(await film.computeDuration()).toBeCloseTo(templateDuration(squad, modifications), 0);
});
