/*
 * Offers the opponent and up to two groups of members, and closes with whichever is tapped. The
 * groups join two sources: the event's users say who was invited and selected, and the address
 * book supplies the contacts to show. Opening the screen starts the loading of all members, and
 * the groups grow as the members signal changes. When nobody is on the list of invited people, the
 * players of the match's teams take their place.
 */
import { Component, computed, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { ContactRowComponent } from '@app/shared/components/contact-row.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { isSelected } from '@common/events';
import { isLive } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { EventUser } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';

/**
 * The opener tells the two apart by the key that is present: an account id for a member, a name
 * for the opponent.
 */
export type Scorer = { userAccountId: number } | { opposition: string };

/** Asks who did something in a match: a player, or the opponent. */
@Component({
  selector: 'app-choose-player',
  imports: [ionic, ModalHeadComponent, ContactRowComponent, LoadingStateComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'events.newEvent.stats.choosePlayer' | translate" />
    <ion-content>
      <section>
        <h2 class="head">{{ 'events.newEvent.stats.opposition' | translate }}</h2>
        <ion-list>
          <ion-item button [detail]="false" (click)="selectedOpposition()">
            <ion-label>{{ opposition() }}</ion-label>
          </ion-item>
        </ion-list>
      </section>
      @for (group of viewContacts(); track group.heading) {
        <section>
          <h2 class="head">{{ 'events.newEvent.stats.' + group.heading | translate }}</h2>
          <ion-list>
            @for (contact of group.contacts; track contact.userAccountId) {
              <app-contact [contact]="contact" [detail]="false" (click)="selected(contact.userAccountId)" />
            }
          </ion-list>
        </section>
      }
      <app-loading-state [value]="areAllMembersLoaded() || undefined" />
    </ion-content>
  `,
})
export class ChoosePlayerComponent extends ModalScreen<Scorer> {
  private readonly contactUtils = inject(ContactUtilsService);

  readonly eventUsers = input.required<EventUser[]>();
  /** The teams of the match. Their players are shown if the invited people can't be loaded. */
  readonly contactLabelIds = input.required<number[]>();
  readonly opposition = input.required<string>();

  private readonly addressBook = inject(AddressBookService);
  private readonly members = toSignal(this.addressBook.viewAddressBook);
  /**
   * The template turns false into undefined before passing it on, so the loading state gets a
   * value only once everything is loaded.
   */
  protected readonly areAllMembersLoaded = toSignal(this.addressBook.full2022AddressBookReady);
  /** The selected players, followed by the other invited people, because these may have played as substitutes. */
  protected readonly viewContacts = computed(() => {
    // An empty list switches the second group to the players of the teams.
    const invitees = this.eventUsers();
    const selectedIds = new Set(invitees.filter(isSelected).map(userAccountIdOf));
    const inviteeIds = new Set(invitees.map(userAccountIdOf));
    const isSelectedMember = ({ userAccountId }: Contact) => selectedIds.has(userAccountId);
    // Selected people are left out here, so that nobody is listed in both groups.
    const isOtherInvitee = ({ userAccountId }: Contact) =>
      inviteeIds.has(userAccountId) && !selectedIds.has(userAccountId);
    const isOtherPlayer = (member: Contact) =>
      invitees.length ? isOtherInvitee(member) : this.isPlayerOfTeams(member);

    // With five invited and two selected, "team" has two and "others" has three. If none is
    // selected, the first group is empty and the second takes the heading "team".
    const groups = [
      { heading: 'team', contacts: this.findMembers(isSelectedMember) },
      { heading: selectedIds.size ? 'others' : 'team', contacts: this.findMembers(isOtherPlayer) },
    ];
    // Empty groups must go: without selected people both have the heading "team", which the
    // template uses as its track key.
    return groups.filter(({ contacts }) => contacts.length);
  });

  constructor() {
    super();
    // Not awaited, since a constructor can't wait. The screen opens at once with the members known
    // so far.
    void this.addressBook.waitForAllMembers();
  }

  /**
   * Gives an empty list while the members are undefined. The filter makes a new array, so sorting
   * can't reorder the one held by the signal.
   */
  private findMembers(isIncluded: (member: Contact) => boolean): Contact[] {
    return this.contactUtils.sortContacts((this.members() ?? []).filter(isIncluded));
  }

  /**
   * One membership must meet all three conditions. Someone who plays in team 3 and has a role
   * other than player in team 7 doesn't count as a player of team 7. A contact without labels
   * counts for no team.
   */
  private isPlayerOfTeams({ addressLabels = [] }: Contact): boolean {
    const teamIds = this.contactLabelIds();
    return addressLabels.some(
      (membership) =>
        isLive(membership) && membership.clubRole.isPlayer && teamIds.includes(membership.contactLabelId),
    );
  }

  protected selected(userAccountId: number): Promise<void> {
    return this.close({ userAccountId });
  }

  protected selectedOpposition(): Promise<void> {
    return this.close({ opposition: this.opposition() });
  }
}

/**
 * Can stand below the class because it is first called when the groups are computed, after the
 * module has run.
 */
const userAccountIdOf = ({ userAccountId }: { userAccountId: number }) => userAccountId;
