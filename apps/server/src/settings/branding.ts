import { parseColour, toHexColour } from '@common/colours';
import { uploadProblem } from '@common/uploads';
import type { FoundImage } from '@common/wire/settings';
import { randomUUID } from 'node:crypto';
import { drawCrest } from '../demo/crests';
import { scenePath } from '../demo/scenes';
import { allowUpload, refuseUnless, type Paths } from '../handlers';
import { updateClubRecord } from '../session/handlers';
import { loadPublicPage } from '../shared/public-web';
import { storageOf } from '../shared/storage';
import type { StoredClub, World } from '../world';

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
      const isBanner = fields['kind'] === 'banner';
      const logoFields = { groupIcon: image, branding: { ...club.branding, logo: image } };
      // This refuses people who may not change the club. So the picture is only saved afterwards.
      updateClubRecord(session, isBanner ? { bannerImage: image } : logoFields);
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
        const coloursOfClub = demoSiteColours(world, address.host);
        if (coloursOfClub) return { colours: coloursOfClub };

        // Domains such as “club.example” never have a website. For trying this out, they always give these colours.
        const isExample = /\.(example|test)$/.test(address.hostname);
        if (isExample) return { colours: ['#0a6b70', '#ffce00', '#f4efe6'] };

        return { colours: mostUsedColours(await loadPublicPage(address)) };
      },
    ),

    /** Stands in for an image search. */
    'POST /brivel/Voucher/SearchImages.do': ({ fields, sessionIn }): { images: FoundImage[] } => {
      const { isAdministrator, clubRecord } = sessionIn(fields['club'] ?? '');
      refuseUnless(isAdministrator, 'Only administrators can change the club');
      const isLogoSearch = fields['kind'] === 'logo';
      return { images: isLogoSearch ? findCrests(world, clubRecord.club) : findScenes(clubRecord) };
    },
  };
}

/** The colours of a club’s website, if this host belongs to a club. */
function demoSiteColours(world: World, host: string): string[] | undefined {
  const club = [...world.clubs.values()].find(({ websiteDomain }) => websiteDomain?.includes(host));
  if (!club) return undefined;

  const { bgColor = '', highlight = '' } = club.branding;
  return [bgColor, highlight, '#f4efe6', '#2b2f38'];
}

/** Finds the colours in the HTML of a page, the most frequent ones first. */
function mostUsedColours(html: string): string[] {
  const counts = new Map<string, number>();
  for (const [text] of html.matchAll(/#[\da-f]{6}\b|rgb\([\d, ]+\)/gi)) {
    if (!parseColour(text)) continue;
    const colour = toHexColour(text);
    counts.set(colour, (counts.get(colour) ?? 0) + 1);
  }
  const colours = [...counts].sort(([, count], [, otherCount]) => otherCount - count);
  return colours.slice(0, MAX_COLOURS).map(([colour]) => colour);
}

/** The crests of the demo clubs. That of the person’s own club comes first. */
function findCrests(world: World, ownClubCode: string): FoundImage[] {
  const clubsWithCrest = [...world.clubs.values()].filter(({ club }) => drawCrest(club));
  const ownClub = clubsWithCrest.filter(({ club }) => club === ownClubCode);
  const otherClubs = clubsWithCrest.filter(({ club }) => club !== ownClubCode);
  return [...ownClub, ...otherClubs].map(({ club, title }) => ({
    title,
    image: `/media/crests/${club}.svg`,
  }));
}

/** Pictures such as a match or a training session, in the club’s colours. */
function findScenes({ club, title }: StoredClub): FoundImage[] {
  const sceneKinds = ['ground', 'match', 'cup', 'training', 'lineUp', 'close'] as const;
  return sceneKinds.map((sceneKind, index) => {
    const sceneNumber = index + 1;
    return { title: `${title} ${sceneNumber}`, image: scenePath(sceneKind, sceneNumber, club) };
  });
}
