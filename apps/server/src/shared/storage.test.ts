/*
 * Tests the upload and delivery of files over HTTP, against a real server that each test starts
 * through `setUp`. Some tests send files through upload addresses, as the app does, while others
 * save directly into the server’s storage and check only what is delivered. One test goes through
 * the whole announcement of a file to see who receives its upload address. The cleaning of file
 * names is tested without a server.
 */
import { cleanFileName, UPLOAD_CHUNK_BYTES } from '@common/uploads';
import sharp from 'sharp';
import { expect, it, onTestFinished } from 'vitest';
import { serve } from '../serve';
import { completeRequest } from '../testing/whole';
import { storageOf } from './storage';

/**
 * `storage` belongs to the world of the running server, so what a test saves there can be fetched
 * at once, and uploads can be checked without HTTP.
 */
async function setUp() {
  const server = await serve();
  onTestFinished(() => server.close());
  const storage = storageOf(server.world);
  const at = (path: string, init?: RequestInit) => fetch(server.url + path, init);
  const put = (path: string, body: BodyInit) => at(path, { method: 'PUT', body });
  return { world: server.world, storage, at, put };
}

it('accepts a file in parts, in any order and repeatedly, and serves ranges of the file', async () => {
  const { storage, at, put } = await setUp();
  const address = storage.createUploadAddress('clubs/1/media/x/originals/original.webm', 'video/webm');
  // Ten bytes more than one chunk, so the film needs exactly two parts: a full one and a short
  // last one.
  const film = Buffer.alloc(UPLOAD_CHUNK_BYTES + 10, 'film');
  // These are the first bytes of a WebM file. Without them, completing the upload would fail with
  // 415, because the content is compared with the named type.
  film.set([0x1a, 0x45, 0xdf, 0xa3]);
  await put(`${address}/1`, film.subarray(UPLOAD_CHUNK_BYTES));
  expect(await (await at(address)).json()).toEqual({ parts: [1] });
  // One part has arrived, so the storage expects it to be number 0. Only number 1 is there, which
  // gives 409, but the upload stays open for the missing part.
  expect((await at(address, { method: 'POST' })).status).toBe(409);
  await put(`${address}/0`, film.subarray(0, UPLOAD_CHUNK_BYTES));
  await put(`${address}/0`, film.subarray(0, UPLOAD_CHUNK_BYTES));
  expect((await at(address, { method: 'POST' })).status).toBe(200);

  const path = '/storage/clubs/1/media/x/originals/original.webm';
  const ranged = async (range: string) => {
    const { status, headers, ...answer } = await at(path, { headers: { range } }).then(async (given) => ({
      status: given.status,
      headers: given.headers,
      length: (await given.arrayBuffer()).byteLength,
    }));
    return [status, headers.get('content-range'), answer.length];
  };
  const size = film.length;
  // Both ends of a range are included, so 4-7 has four bytes. The last range starts just behind
  // the final byte, which can’t be satisfied and gives 416.
  expect(await ranged('bytes=4-7')).toEqual([206, `bytes 4-7/${size}`, 4]);
  expect(await ranged(`bytes=${size - 3}-`)).toEqual([206, `bytes ${size - 3}-${size - 1}/${size}`, 3]);
  expect(await ranged('bytes=-5')).toEqual([206, `bytes ${size - 5}-${size - 1}/${size}`, 5]);
  expect(await ranged(`bytes=${size}-`)).toEqual([416, `bytes */${size}`, 0]);

  // The server’s reply may have been lost, so the device sends the file again. The stored file stays as it is.
  expect(await (await at(address)).json()).toEqual({ parts: [0, 1] });
  // The upload is finished, so this part is ignored and the second completion changes nothing. The
  // length below would differ if "another" had replaced the first part.
  await put(`${address}/0`, 'another');
  expect((await at(address, { method: 'POST' })).status).toBe(200);
  expect(storage.find(path.replace('/storage/', ''))?.content).toHaveLength(size);
});

it('refuses a file that is too large or has the wrong type, and does not serve it', async () => {
  const { storage, at, put } = await setUp();
  const address = storage.createUploadAddress('clubs/1/media/y/originals/original.png', 'image/png');
  // The position of a part counts, not just its length: part 10 would end at 10 ×
  // `UPLOAD_CHUNK_BYTES` + 1 bytes, above the limit for pictures. One byte is therefore enough to
  // test this.
  expect((await put(`${address}/10`, 'x')).status).toBe(413);
  // The part itself is accepted, since its content is only examined on completion. The upload is
  // then discarded without saving anything, hence the 404.
  await put(`${address}/0`, '<script>alert(1)</script>');
  expect((await at(address, { method: 'POST' })).status).toBe(415);
  expect((await at('/storage/clubs/1/media/y/originals/original.png')).status).toBe(404);
});

it('stops scripts in files, but sends PDFs without a policy, because Safari would show an empty page', async () => {
  const { storage, at } = await setUp();
  const policyOf = async (path: string, type: string) => {
    storage.save(path, type, 'content');
    return (await at(`/storage/${path}`)).headers.get('content-security-policy');
  };
  expect(await policyOf('websites/1/crest.svg', 'image/svg+xml')).toContain('sandbox');
  expect(await policyOf('websites/1/agenda.pdf', 'application/pdf')).toBeNull();
});

it('gives the upload address only to the member who announced the file, and only for that file', async () => {
  const { world, at } = await setUp();
  const [noor, wren] = ['Noor Haddad', 'Wren Ito'].map((name) => {
    return world.sharedCredentialOf(world.personNamed(name).userAccountId);
  });
  // Returns the answer as text, because `/companion` replies with a bare address or the word
  // "error" rather than JSON.
  const post = async (path: string, fields: object, credential = '') => {
    const headers = { authorization: `Bearer ${credential}`, 'content-type': 'application/json' };
    return (await at(path, { method: 'POST', headers, body: JSON.stringify(fields) })).text();
  };
  const photo = { mimeType: 'image/png', fileSize: 9, fileName: 'us.png', objectData: {} };
  const asked = {
    ...completeRequest('setUpAwsSketch', photo),
    method: 'setUpAwsSketch',
    club: 'saltmarsh',
    userHash: noor,
  };
  // Announcing the photo returns the folder for the file. `sign` then asks for the upload address
  // with this folder and a file name.
  const { awsDirectoryKey } = JSON.parse(await post('/servlet/chat', asked)).responseData;
  const sign = (credential?: string, name = 'us.png') =>
    post('/companion', { fileName: `${awsDirectoryKey}/${name}`, type: 'image/png' }, credential);
  expect([await sign(), await sign(wren)]).toEqual(['error', 'error']);
  const address = await sign(noor);
  expect(address).toContain('/storage/uploads/');
  // Asking again returns the same address, so a repeated request doesn’t start a second upload. A
  // name that wasn’t announced is refused even for the same member.
  expect([await sign(noor), await sign(noor, 'poster.png')]).toEqual([address, 'error']);
});

// Folders are dropped in both the Unix and the Windows style, and a name of which nothing remains
// becomes "file". Shortening to 120 characters spares the extension.
it.each([
  ['../../etc/passwd', 'passwd'],
  ['C:\\photos\\team.jpg', 'team.jpg'],
  ['<img src=x onerror=alert(1)>.png', 'img src=x onerror=alert(1).png'],
  ['🏆 Final — Łódź 👩‍👧.mp4', '🏆 Final — Łódź 👩‍👧.mp4'],
  ['gpj.\u202Eexe', 'gpj.exe'],
  ['..', 'file'],
  [`${'a'.repeat(500)}.jpeg`, `${'a'.repeat(120)}.jpeg`],
])('cleans the name %s', (name, clean) => expect(cleanFileName(name)).toBe(clean));

it('serves photos in the small sizes that pages use', async () => {
  const { storage, at } = await setUp();
  const create = { width: 1920, height: 780, channels: 3, background: '#7b1e3e' } as const;
  storage.save('websites/1/cover.jpeg', 'image/jpeg', await sharp({ create }).jpeg().toBuffer());
  const width = async (query: string) => {
    const answer = await at(`/storage/websites/1/cover.jpeg${query}`);
    return (await sharp(await answer.arrayBuffer()).metadata()).width;
  };
  // The picture is wider than high, so the requested size becomes its width. 721 isn’t an offered
  // size, so the original comes back with its 1920 pixels, just as without a query.
  expect(await Promise.all(['?size=240', '?size=720', '?size=721', ''].map(width))).toEqual([
    240, 720, 1920, 1920,
  ]);
});
