import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelUtilsService, type TeamListEntry } from '@app/contacts/data/contact-label-utils.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { isLive, labelsById } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import { combineLatest, filter, map, type Observable, shareReplay } from 'rxjs';
import { removeRepeatedTeams } from './team-list';

/** The list of teams on the club's page. */
@Service()
export class ClubTeamsService {
  private readonly account = inject(UserAccountService);
  private readonly labels = inject(ContactLabelService);
  private readonly labelUtils = inject(ContactLabelUtilsService);

  /** The person's own teams and groups, followed by those of their dependants and then by all teams of the club. */
  readonly teams: Observable<TeamListEntry[]> = combineLatest([
    this.account.currentUser,
    this.account.clubService.currentClub,
    this.labels.currentContactLabels,
    // The list contains the names of the dependants, so it has to be created again when the members are loaded.
    inject(AddressBookService).watchViewAddressBook(),
  ]).pipe(
    filter(([user, { club }, labels]) => !!user.userAccountId && !!club && !!labels),
    map(([user, { addressBookId }, labels = []]) => {
      const clubLabels = labels.filter((label) => label.addressBookId === addressBookId && isLive(label));
      if (!clubLabels.length) return [];
      return removeRepeatedTeams(this.labelUtils.buildUserTeamList(this.labels, clubLabels, user));
    }),
    shareReplay({ bufferSize: 1, refCount: true }),
  );

  /**
   * The teams whose matches the club's page shows: those of the person and their dependants. If they have none, all
   * teams.
   */
  readonly followedTeams: Observable<ContactLabel[]> = this.teams.pipe(
    map((entries) => {
      const allTeamsIndex = entries.findIndex(
        (entry) => 'label' in entry && entry.label === 'teamsPage.allTeams',
      );
      const familyEntries = allTeamsIndex < 0 ? entries : entries.slice(0, allTeamsIndex);
      const familyTeams = uniqueTeams(familyEntries);
      return familyTeams.length ? familyTeams : uniqueTeams(entries);
    }),
  );
}

/** Returns each team in the list once, without groups and headings. */
function uniqueTeams(entries: TeamListEntry[]): ContactLabel[] {
  const labels = entries.flatMap((entry) => ('contactLabel' in entry ? entry.contactLabel : []));
  const teams = labels.filter(({ displayTeam }) => displayTeam);
  const teamsWithoutRepeats = labelsById(teams).values();
  return [...teamsWithoutRepeats];
}
