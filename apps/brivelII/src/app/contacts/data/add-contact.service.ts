/*
 * Leads a person through adding members: it works out which team is meant, lets them pick a way to
 * add people, opens the matching modal and reports the new members to the caller. The team is
 * settled first, because both the list of options and the modal that follows depend on it. Rights
 * and managed teams are looked up again on each run, so the service holds no state of its own
 * between calls. The modals run one after the other, and the callback runs only after the last one
 * has closed.
 */
import { inject, Service } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { bottomSheet, ModalService } from '@app/shared/modal.service';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { firstValueFrom } from 'rxjs';
import { addMemberOptions, invitePhoneContacts } from '../contacts.screens';
import { ContactLabelService } from './contact-label.service';

@Service()
export class AddContactService {
  private readonly account = inject(UserAccountService);
  private readonly clubs = inject(ClubService);
  private readonly labels = inject(ContactLabelService);
  /**
   * Keeps the function, not its result. Each method calls it again and so works with the rights of
   * that moment.
   */
  private readonly rights = inject(RightsService).rights;
  private readonly modals = inject(ModalService);

  /** Shows the ways to add people to a team or to the club, and calls `onAdded` for each new member. */
  async showOptions(team?: ContactLabel, onAdded?: (contact: Contact) => void): Promise<void> {
    // A team from the caller wins and skips the lookup. The result can still be undefined, which
    // means that no single team is settled.
    const contactLabel = team ?? (await this.findOnlyTeam());
    const canAddWithoutTeam = !!contactLabel || this.rights().canManageMembers;
    // The teams are loaded only if the first condition is false. Somebody without
    // `canManageMembers` who manages two teams has no `contactLabel`, so the count decides: 2 > 0
    // allows the form. With no teams it is false.
    const canAddIndividual = canAddWithoutTeam || (await this.getManagedTeams()).length > 0;
    const option = await this.modals.open(addMemberOptions, { contactLabel, canAddIndividual }, bottomSheet);
    let newMembers: Contact[] | undefined;
    if (option === 'fromContacts') {
      newMembers = await this.modals.open(invitePhoneContacts, { contactLabel });
    } else if (option === 'individual') {
      newMembers = await this.addIndividual(contactLabel);
    }
    // `newMembers` stays undefined if neither option was chosen, and the empty list then means
    // that `onAdded` isn't called. The calls run in order and aren't awaited, so an error thrown
    // in one of them skips the remaining members.
    for (const member of newMembers ?? []) {
      onAdded?.(member);
    }
  }

  /** If the signed-in person can add people to only one team, returns this team. Then nobody has to choose. */
  private async findOnlyTeam(): Promise<ContactLabel | undefined> {
    // In a club with `singleTeam`, even somebody with `canManageMembers` has nothing to choose, so
    // the search for the one team goes on.
    const canChooseTeam = this.rights().canManageMembers && !this.clubs.getCurrentClub().singleTeam;
    if (canChooseTeam) return undefined;

    const teams = await this.getManagedTeams();
    // No team and several teams both give undefined. Taking the first of several would add people
    // to a team that nobody chose.
    return teams.length === 1 ? teams[0] : undefined;
  }

  /** Returns the teams to which the signed-in person can add members. */
  private async getManagedTeams(): Promise<ContactLabel[]> {
    const { addressLabels } = this.account.getCurrentUser();
    const { canManageMembers } = this.rights();
    // Takes the first list that arrives and then unsubscribes, so later changes to the labels show
    // up only in a new call. With `canManageMembers`, `wholeTree` is true.
    const labels = await firstValueFrom(
      this.labels.getLabelsIManage(addressLabels, { onlyTeams: true, wholeTree: canManageMembers }),
    );
    // Both the count in `showOptions` and the test for exactly one team see only labels with
    // `displayTeam`. If one label out of three has it, `findOnlyTeam` returns that one.
    return labels.filter(({ displayTeam }) => displayTeam);
  }

  /** Opens a form for one new member. */
  private async addIndividual(contactLabel?: ContactLabel): Promise<Contact[]> {
    // Loads the form's code on demand and the teams at the same time, so the wait is as long as
    // the slower of the two. If either fails, the form doesn't open.
    const [{ createPlayer }, teamsList] = await Promise.all([
      import('@app/vimbly/vimbly.screens'),
      this.getManagedTeams(),
    ]);
    const inputs = { newMember: true, contactLabel, teamsList };
    // The spread comes first so that the later properties replace those of `bottomSheet`.
    // `cssClass` is replaced as a whole, which is why it names `bottom-sheet` again.
    const fullHeightSheet = {
      ...bottomSheet,
      cssClass: 'bottom-sheet fullHeight',
      backdropDismiss: false,
    };
    const result = await this.modals.open(createPlayer, inputs, fullHeightSheet);
    // `in` throws on undefined, so `result` is tested first. A result without `added` counts as
    // nobody added and gives an empty list.
    return result && 'added' in result ? [result.added as Contact] : [];
  }
}
