import type { DriveFile } from '@common/wire/cloud-drive';
import sharp from 'sharp';
import { drawScene } from '../demo/scenes';
import { FileResponse, refuseUnless, type Paths } from '../handlers';
import { externalServicePage } from '../outbox/outside-frame';
import { areaState, type World } from '../world';

/** The files in everybody’s cloud drive. */
const demoPicture = (name: string, seed: number) => ({
  name,
  type: 'image/jpeg',
  make: () =>
    sharp(Buffer.from(drawScene('match', seed, ['#7b1e3e', '#8fcbec'])))
      .jpeg()
      .toBuffer(),
});
const driveFiles = [
  demoPicture('Cup final.jpg', 3),
  demoPicture('Team photo.jpg', 8),
  { name: 'Training plan.pdf', type: 'application/pdf', make: async () => Buffer.from(trainingPlan) },
];
const trainingPlan = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]>>endobj
trailer<</Root 1 0 R>>`;

const driveTokensOf = areaState(() => new Set<string>());

/** The paths with which people choose files from a cloud drive. The server also stands in for the drive itself. */
export const cloudDrivePaths = (world: World): Paths => {
  const signedIn = ({ token = '' }: Record<string, string>) =>
    refuseUnless(driveTokensOf(world).has(token), 'Please sign in to the drive');
  return {
    'GET /companion/drive': ({ query }) => {
      const token = crypto.randomUUID();
      driveTokensOf(world).add(token);
      const back = (fields: Record<string, string>) =>
        `${world.origin}/assets/signed-in.html#${new URLSearchParams({ ...fields, state: query.get('state') ?? '' })}`.replaceAll(
          '&',
          '&amp;',
        );
      return new FileResponse(
        'text/html',
        externalServicePage(
          'Cloud drive',
          'This is the local server’s example of a cloud drive. Can Brivel see your files?',
          `<ol>
            <li class="card"><a href="${back({ token })}">Allow</a></li>
            <li class="card"><a href="${back({ error: 'access_denied' })}">Cancel</a></li>
          </ol>`,
        ),
      );
    },
    'POST /companion/drive/list': async ({ fields }) => {
      signedIn(fields);
      const list = driveFiles.map(async ({ name, type, make }, at): Promise<DriveFile> => {
        return { id: String(at), name, type, size: (await make()).length };
      });
      return { files: await Promise.all(list) };
    },
    'POST /companion/drive/file': async ({ fields }) => {
      signedIn(fields);
      const file = driveFiles[Number(fields['id'])];
      refuseUnless(file, 'We can’t find this file');
      return new FileResponse(file.type, await file.make());
    },
  };
};
