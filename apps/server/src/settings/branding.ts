import { parseColour, toHexColour } from '@common/colours';
import { uploadProblem } from '@common/uploads';
import type { FoundImage } from '@common/wire/settings';
import { randomUUID } from 'node:crypto';
import { drawCrest } from '../demo/crests';
import { scenePath } from '../demo/scenes';
import { allowUpload, refuseUnless, type Paths } from '../handlers';
import { updateClubRecord } from '../session/handlers';
import { readPublicPage } from '../shared/public-web';
import { storageOf } from '../shared/storage';
import type { World } from '../world';

const MAX_COLOURS = 12;

/** The paths for a club’s logo and banner, and for finding colours and pictures for it. */
export function brandingPaths(world: World): Paths {
  return {
    'POST /brivel/Voucher/SetImage.do': allowUpload(({ fields, sessionIn }) => {
      const session = sessionIn(fields['club'] ?? '');
      const club = session.clubRecord;
      const content = Buffer.from(fields['imageDataString'] ?? '', 'base64');
      const isPng = content.subarray(1, 4).toString('latin1') === 'PNG';
      refuseUnless(!uploadProblem(isPng ? 'image/png' : '', content.length), 'This isn’t a picture');
      const path = `clubs/${club.club}/${randomUUID()}.png`;
      const image = `/storage/${path}`;
      const changes =
        fields['kind'] === 'banner'
          ? { bannerImage: image }
          : { groupIcon: image, branding: { ...club.branding, logo: image } };
      updateClubRecord(session, changes);
      storageOf(world).save(path, 'image/png', content);
      return { image };
    }),

    /** Finds the colours that a website uses most. */
    'POST /brivel/Voucher/SitePalette.do': allowUpload(
      async ({ fields, userId }): Promise<{ colours: string[] }> => {
        refuseUnless(world.accounts.has(userId), 'Please sign in');
        const text = fields['address'] ?? '';
        refuseUnless(URL.canParse(text), 'This isn’t a valid address');
        const address = new URL(text);
        const known = [...world.clubs.values()].find(({ websiteDomain }) =>
          websiteDomain?.includes(address.host),
        );
        if (known) {
          const { bgColor = '', highlight = '' } = known.branding;
          return { colours: [bgColor, highlight, '#f4efe6', '#2b2f38'] };
        }
        // Such domains never have a website, so people can enter them to try this out.
        if (/\.(example|test)$/.test(address.hostname)) return { colours: ['#0a6b70', '#ffce00', '#f4efe6'] };

        const counts = new Map<string, number>();
        for (const [colour] of (await readPublicPage(address)).matchAll(/#[\da-f]{6}\b|rgb\([\d, ]+\)/gi)) {
          if (parseColour(colour)) {
            counts.set(toHexColour(colour), (counts.get(toHexColour(colour)) ?? 0) + 1);
          }
        }
        const byCount = [...counts].sort(([, one], [, other]) => other - one);
        return { colours: byCount.slice(0, MAX_COLOURS).map(([colour]) => colour) };
      },
    ),

    /** Stands in for an image search. */
    'POST /brivel/Voucher/SearchImages.do': ({ fields, sessionIn }): { images: FoundImage[] } => {
      const { isAdministrator, clubRecord } = sessionIn(fields['club'] ?? '');
      refuseUnless(isAdministrator, 'Only administrators can change the club');
      const { club, title } = clubRecord;
      if (fields['kind'] === 'logo') {
        const crests = [...world.clubs.values()]
          .filter((one) => drawCrest(one.club))
          .sort((one) => (one.club === club ? -1 : 1));
        return {
          images: crests.map((one) => ({ title: one.title, image: `/media/crests/${one.club}.svg` })),
        };
      }

      const scenes = (['ground', 'match', 'cup', 'training', 'lineUp', 'close'] as const).map((kind, at) => ({
        title: `${title} ${at + 1}`,
        image: scenePath(kind, at + 1, club),
      }));
      return { images: scenes };
    },
  };
}
