/*
 * Puts hosts into the shared `Environment` object and checks what `externalHosts` returns. The
 * settings are read on each call, so a new value counts at once, and would leak into later tests
 * unless restored.
 */
import { afterEach, expect, it } from 'vitest';
import { Environment } from './environment';
import { externalHosts } from './external-hosts';

const { expiryStore, networkMedia } = Environment;
afterEach(() => void Object.assign(Environment, { expiryStore, networkMedia }));

it('lets pages load pictures from social networks, and copies of them, once their hosts are set', () => {
  const before = externalHosts('images');
  Environment.networkMedia = ['https://*.pictures.example'];
  // Only origins are listed, so `/eu` is dropped below.
  Environment.expiryStore = { host: 'https://copies.example/eu', copyService: 'https://copier.example' };
  expect(externalHosts('images').filter((host) => !before.includes(host))).toEqual([
    'https://*.pictures.example',
    'https://copies.example',
  ]);
  expect(externalHosts('requests')).toEqual(
    expect.arrayContaining(['https://copies.example', 'https://copier.example']),
  );
});
