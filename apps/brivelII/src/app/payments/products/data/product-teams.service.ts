import { inject, Service } from '@angular/core';
import { ChooseTeamService } from '@app/contacts/data/choose-team.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { Environment } from '@common/environment';
import { isLive } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';

/** The team chooser offers the teams that fit a type of event. For a social event, it offers all teams. */
const EVENT_TYPE_FOR_ALL_TEAMS = 'Social';

/** Chooses and names the teams of a product: those that can buy it, and those that a buyer joins. */
@Service()
export class ProductTeamsService {
  private readonly teamChooser = inject(ChooseTeamService);
  private readonly account = inject(UserAccountService);

  /** The codes of the clubs in which each concession of a product can have its own teams to join. */
  readonly specialClubs = Environment.teamsByConcessionClubs;

  /** Whether buyers with a concession can join other teams in this club than buyers at the normal price. */
  isSpecial({ club }: Pick<ClubRecord, 'club'>): boolean {
    return this.specialClubs.includes(club);
  }

  /** Lets the user choose teams. Returns undefined if they cancel. */
  async showTeams(
    selectedIds: readonly number[],
    labels: readonly ContactLabel[],
  ): Promise<number[] | undefined> {
    // Teams that no longer exist can't be selected.
    const existingIds = new Set(labels.filter(isLive).map(({ contactLabelId }) => contactLabelId));
    const options = {
      eventType: EVENT_TYPE_FOR_ALL_TEAMS,
      title: 'chooseTeam.title',
      allSections: true,
      allowNone: true,
      contactLabelIds: selectedIds.filter((id) => existingIds.has(id)),
    };
    const user = this.account.getCurrentUser();
    const selectedTeams = await this.teamChooser.chooseTeams(user, 'event', options);
    return selectedTeams?.map(({ contactLabelId }) => contactLabelId);
  }

  /** The names of the teams in the order of the ids, without teams that no longer exist. */
  getTeamNames(teamIds: readonly number[] | undefined, labels: readonly ContactLabel[]): string[] {
    return (teamIds ?? []).flatMap((id) => {
      const team = labels.find(({ contactLabelId }) => contactLabelId === id);
      return team?.name ?? [];
    });
  }
}
