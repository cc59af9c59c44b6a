import { inject, Injectable } from '@angular/core';
import { ChooseTeamService } from '@app/contacts/data/choose-team.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { Environment } from '@common/environment';
import { isLive } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';

/** Like a social, a product can be for any team of the club. */
const WHOLE_CLUB = 'Social';

/** The teams and groups of a product: for whom it is, and which ones a buyer joins. */
@Injectable({ providedIn: 'root' })
export class ProductTeamsService {
  private readonly teamChooser = inject(ChooseTeamService);
  private readonly account = inject(UserAccountService);

  /** Codes of the clubs in which a cheaper membership can lead to other teams. */
  readonly specialClubs = Environment.teamsByConcessionClubs;

  isSpecial({ club }: Pick<ClubRecord, 'club'>): boolean {
    return this.specialClubs.includes(club);
  }

  /** Lets the person choose, beginning with the given ones. Nothing when they turned back. */
  async showTeams(chosen: readonly number[], labels: readonly ContactLabel[]): Promise<number[] | undefined> {
    // A product can't be for teams that aren't there any more.
    const live = new Set(labels.filter(isLive).map(({ contactLabelId }) => contactLabelId));
    const options = {
      eventType: WHOLE_CLUB,
      title: 'chooseTeam.title',
      allSections: true,
      allowNone: true,
      contactLabelIds: chosen.filter((id) => live.has(id)),
    };
    const picked = await this.teamChooser.chooseTeam(this.account.getCurrentUser(), 'event', options, true);
    return picked?.map(({ contactLabelId }) => contactLabelId);
  }

  /** In the order of the ids. What isn't there any more has no name. */
  getTeamNames(ids: readonly number[] | undefined, labels: readonly ContactLabel[]): string[] {
    return (ids ?? []).flatMap(
      (id) => labels.find(({ contactLabelId }) => contactLabelId === id)?.name ?? [],
    );
  }
}
