/*
 * Checks the address built by RenderRequest by parsing it back into decoded name and value pairs.
 */
import { expect, it } from 'vitest';
import { RenderRequest } from './render-request';

it('creates an address that returns the picture', () => {
  const modifications = { 'Media.visible': 'false', 'Media.source': '', rows: [{ text: 'a&b' }] };
  const request = new RenderRequest({
    template_id: 'T',
    output_format: 'png',
    max_width: 160,
    snapshot_time: '2.5 s',
    modifications,
  });
  // API_URL ends with "?" and the parts are joined with "&", so "?&" marks where the query starts.
  const [, query = ''] = request.getDirectUrlParams().split('/v1/direct?&');
  expect([...new URLSearchParams(query)]).toEqual([
    ['output_format', 'png'],
    ['max_width', '160'],
    ['template_id', 'T'],
    ['snapshot_time', '2.5 s'],
    ['Media.visible', 'false'],
    ['Media.source', expect.stringMatching('/bweb/21/img/blank.png$')],
    ['rows', '[{"text":"a&b"}]'],
  ]);
  // The modifications stay unchanged, because the caller uses them again for a video.
  expect(modifications).not.toHaveProperty('snapshot_time');
});
