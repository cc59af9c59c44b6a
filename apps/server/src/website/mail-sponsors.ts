import type { SponsorList } from '@common/wire/website';
import type { MailSponsor } from '../outbox/outbox';
import type { StoredClub, World } from '../world';
import { siteFor } from './demo';

/** The sponsors that the club shows at the end of its emails. */
export function sponsorsForEmails(world: World, { club, sitesData }: StoredClub): MailSponsor[] {
  if (!sitesData?.sponsorsInEmail) return [];
  const site = `${world.origin}/sites/${club}`;
  const text = siteFor(world, club)?.files.get('sponsors.json') ?? '{}';
  const { headline = [], secondary = [] } = JSON.parse(text) as Partial<SponsorList>;
  return [...headline, ...secondary]
    .filter(({ includeInEmail }) => includeInEmail)
    .map(({ sponsorName: name, sponsorImage: picture, targetPage, externalDestination }) => ({
      name,
      picture,
      ...(targetPage && {
        link: externalDestination ? targetPage : `${site}/${targetPage.replace(/^\//, '')}`,
      }),
    }));
}
