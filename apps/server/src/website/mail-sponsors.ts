/*
 * Reads the club’s `sponsors.json`, keeps the entries marked for emails and reduces each to a
 * name, a picture and, if it has a target, a link.
 */
import type { SponsorList } from '@common/wire/website';
import type { MailSponsor } from '../outbox/outbox';
import type { StoredClub, World } from '../world';
import { siteFor } from './demo';

/** The sponsors that the club shows at the end of its emails. */
export function sponsorsForEmails(world: World, { club, sitesData }: StoredClub): MailSponsor[] {
  if (!sitesData?.sponsorsInEmail) return [];

  const text = siteFor(world, club)?.files.get('sponsors.json') ?? '{}';
  // A missing file is read as `{}`, so both lists fall back to empty and the result is an empty
  // array.
  const { headline = [], secondary = [] } = JSON.parse(text) as Partial<SponsorList>;
  const sponsors = [...headline, ...secondary].filter(({ includeInEmail }) => includeInEmail);
  return sponsors.map(({ sponsorName, sponsorImage, targetPage, externalDestination }) => {
    const mailSponsor: MailSponsor = { name: sponsorName, picture: sponsorImage };
    if (targetPage) {
      // Both `/about` and `about` end in `/about` here, without a double slash.
      const pageUrl = `${world.origin}/sites/${club}/${targetPage.replace(/^\//, '')}`;
      mailSponsor.link = externalDestination ? targetPage : pageUrl;
    }
    return mailSponsor;
  });
}
