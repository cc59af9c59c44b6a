/*
 * Plays the part of a cloud drive: a page that asks for permission, a list of files and the
 * download of one file. Opening the page creates a token, which travels in the links’ fragment and
 * has to come back as a field of the two POST requests. The tokens are kept for each world, while
 * the files are one constant list.
 */
import type { DriveFile } from '@common/wire/cloud-drive';
import sharp from 'sharp';
import { areaState } from '../area-state';
import { drawScene } from '../demo/scenes';
import { FileResponse, refuseUnless, type Paths } from '../handlers';
import { createExternalServicePage } from '../outbox/outside-frame';
import type { World } from '../world';

const demoPicture = (name: string, seed: number) => ({
  name,
  type: 'image/jpeg',
  createContent: () => {
    const svg = drawScene('match', seed, ['#7b1e3e', '#8fcbec']);
    return sharp(Buffer.from(svg)).jpeg().toBuffer();
  },
});

/** The files in the cloud drive. They are the same for everybody. */
const driveFiles = [
  demoPicture('Cup final.jpg', 3),
  demoPicture('Team photo.jpg', 8),
  {
    name: 'Training plan.pdf',
    type: 'application/pdf',
    // Reads `trainingPlan` only when called. The constant is declared further down, so reading it
    // while this list is built would throw an error.
    createContent: async () => Buffer.from(trainingPlan),
  },
];
const trainingPlan = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]>>endobj
trailer<</Root 1 0 R>>`;

const driveTokensOf = areaState(() => new Set<string>());

/** The paths with which people choose files from a cloud drive. The local server stands in for the drive, too. */
export const cloudDrivePaths = (world: World): Paths => {
  const refuseUnlessSignedIn = ({ token = '' }: Record<string, string>) =>
    refuseUnless(driveTokensOf(world).has(token), 'Please sign in to the drive');
  return {
    'GET /companion/drive': ({ query }) => {
      const token = crypto.randomUUID();
      driveTokensOf(world).add(token);
      const state = query.get('state') ?? '';
      const addressOfApp = (result: Record<string, string>) => {
        const parameters = String(new URLSearchParams({ ...result, state }));
        // The address goes into an `href` attribute, so `a=1&b=2` has to become `a=1&amp;b=2`.
        // Quotes in the state are already `%22` at this point.
        return `${world.origin}/assets/signed-in.html#${parameters}`.replaceAll('&', '&amp;');
      };
      return new FileResponse(
        'text/html',
        createExternalServicePage(
          'Cloud drive',
          'This is the local server’s example of a cloud drive. Can Brivel see your files?',
          `<ol>
            <li class="card"><a href="${addressOfApp({ token })}">Allow</a></li>
            <li class="card"><a href="${addressOfApp({ error: 'access_denied' })}">Cancel</a></li>
          </ol>`,
        ),
      );
    },
    'POST /companion/drive/list': async ({ fields }) => {
      refuseUnlessSignedIn(fields);
      const files = driveFiles.map(async ({ name, type, createContent }, index): Promise<DriveFile> => {
        const content = await createContent();
        // The id is the position in the list, so the training plan is "2", and the download turns
        // it back into a number. The size is known only after the content has been created.
        return { id: String(index), name, type, size: content.length };
      });
      return { files: await Promise.all(files) };
    },
    'POST /companion/drive/file': async ({ fields }) => {
      refuseUnlessSignedIn(fields);
      // A missing id becomes NaN, which finds no file and is refused below.
      const file = driveFiles[Number(fields['id'])];
      refuseUnless(file, 'We can’t find this file');
      const content = await file.createContent();
      return new FileResponse(file.type, content);
    },
  };
};
