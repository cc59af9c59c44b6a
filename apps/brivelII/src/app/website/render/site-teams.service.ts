/*
 * Finds a team among the club's contact labels and picks the picture for its pages.
 * `loadPublicTeam` takes the id from a path and hands it to `loadTeam`, then rejects a team that
 * isn't both live and public. `loadTeam` itself makes no such check.
 */
import { inject, Service } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { isLive } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import type { SiteSettings } from '@common/wire/website';
import { waitForData } from './loaded';

@Service()
export class SiteTeamsService {
  private readonly labels = inject(ContactLabelService);

  /** Returns the team in a path such as "teams/team/12/squad". Throws if the team has no public pages. */
  async loadPublicTeam(path: string): Promise<ContactLabel> {
    // "teams/team/12/squad" gives "12". Without digits in the path, the search runs with the id 0.
    const [teamId] = /\d+/.exec(path) ?? [];
    const team = await this.loadTeam(Number(teamId ?? 0));
    const isPublic = !!team && isLive(team) && !!team.sitesData?.public;
    if (!isPublic) throw new Error('website.reason.offTeam');
    return team;
  }

  async loadTeam(contactLabelId: number): Promise<ContactLabel | undefined> {
    const labels = await waitForData(this.labels.allContactLabels, 'The teams');
    return labels.find((label) => label.contactLabelId === contactLabelId);
  }
}

/** The header picture of a team's pages. */
export function teamPictureUrl(
  { imageUrl }: ContactLabel,
  { defaultHeaderImage }: SiteSettings,
  { bannerImage }: ClubRecord,
): string | undefined {
  // A value that isn't a string counts as no picture. Empty strings are passed over too, down to
  // undefined.
  const teamPicture = typeof imageUrl === 'string' ? imageUrl : '';
  return teamPicture || defaultHeaderImage || bannerImage || undefined;
}
