import { inject, Injectable } from '@angular/core';
import { ChooseTeamService } from '@app/contacts/data/choose-team.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { Environment } from '@common/environment';
import { isLive } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';

/** The team chooser offers the teams for a type of event. For a social event, it offers all of them. */
const WHOLE_CLUB = 'Social';

/** Chooses and names the teams of a product: those that can buy it, and those that a buyer joins. */
@Injectable({ providedIn: 'root' })
export class ProductTeamsService {
  private readonly teamChooser = inject(ChooseTeamService);
  private readonly account = inject(UserAccountService);

  /** The codes of the clubs in which each concession can lead to other teams. */
  readonly specialClubs = Environment.teamsByConcessionClubs;

  isSpecial({ club }: Pick<ClubRecord, 'club'>): boolean {
    return this.specialClubs.includes(club);
  }

  /** Lets the user choose teams. Returns undefined if they cancel. */
  async showTeams(chosen: readonly number[], labels: readonly ContactLabel[]): Promise<number[] | undefined> {
    // Teams that no longer exist can't be selected.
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

  /** The names of the teams in the order of the ids, without teams that no longer exist. */
  getTeamNames(ids: readonly number[] | undefined, labels: readonly ContactLabel[]): string[] {
    return (ids ?? []).flatMap(
      (id) => labels.find(({ contactLabelId }) => contactLabelId === id)?.name ?? [],
    );
  }
}
