/*
 * Suggests whom to tag while somebody writes a comment. The address book, labels, club and rights
 * are combined into the members whom the user can reach, and the current teams are built from
 * those members. Both lists are then matched against the comment text, and the matches become team
 * buttons and contact rows. A tap emits the chosen members with the remaining text; the parent
 * owns the text and the tagged list, and passes both back in.
 */
import { Component, computed, inject, input, output } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { findReachableMembers } from '@app/contacts/data/member-picker';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ContactRowComponent } from '@app/shared/components/contact-row.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { isInCurrentSeason, isLive } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import { findTaggedMembers } from '../data/tagging';

/** The maximum number of members in the list. To find others, people type more letters of the name. */
const MAX_SHOWN_MEMBERS = 30;

/**
 * A whole team and a single member are reported in the same form: one member is an array of length
 * 1.
 */
export interface TaggedMembers {
  members: Contact[];
  remainingText: string;
}

/** The members and teams that match the name after an "@" in a comment. */
@Component({
  selector: 'user-list-modal',
  imports: [ionic, ContactRowComponent, TranslatePipe],
  template: `
    @for (team of tagging().teams; track team.name) {
      <button type="button" class="team" (click)="tagMembers(team.members)">
        <ion-icon name="people" aria-hidden="true" />
        {{
          'home.newsfeed.discussion.wholeTeam' | translate: { name: team.name, count: team.members.length }
        }}
      </button>
    }
    @for (member of shownMembers(); track member.userAccountId) {
      <app-contact
        [contact]="member"
        [showCheckBox]="true"
        [selected]="isTagged(member)"
        (selectedChange)="tagMembers([member])"
      />
    }
  `,
  styles: `
    :host {
      display: block;
      max-block-size: min(40vh, 320px);
      overflow-y: auto;
      border-block-end: 1px solid var(--line);
    }
    :host:empty {
      display: none;
    }
    .team {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      inline-size: 100%;
      min-block-size: 52px;
      padding-inline: var(--space-4);
      color: var(--first-text);
      font: var(--text-name);
      text-align: start;
    }
    .team ion-icon {
      font-size: 24px;
    }
  `,
})
export class UserListModalComponent {
  private readonly account = inject(UserAccountService);
  private readonly labelService = inject(ContactLabelService);
  private readonly contactUtils = inject(ContactUtilsService);
  private readonly rights = inject(RightsService).rights;
  /**
   * With `requireSync`, the signal is never undefined, but Angular throws an error if the
   * observable doesn't emit immediately on subscription. The signals below without this option are
   * undefined at first, so their readers need a fallback.
   */
  private readonly user = toSignal(this.account.currentUser, { requireSync: true });
  private readonly club = toSignal(this.account.clubService.currentClub, { requireSync: true });
  private readonly labels = toSignal(this.labelService.currentContactLabels);
  private readonly addressBook = inject(AddressBookService);
  private readonly contacts = toSignal(this.addressBook.viewAddressBook);
  private readonly isAddressBookComplete = toSignal(this.addressBook.full2022AddressBookReady);

  readonly commentText = input.required<string>();
  readonly taggedUserList = input.required<readonly Contact[]>();
  /** The chosen members, and the text that remains once their names are removed from it. */
  readonly userTagged = output<TaggedMembers>();

  /**
   * Recomputed when the contacts, labels, user, club or rights change, but not when the text
   * changes. Typing therefore repeats only the matching in `tagging`, not this filtering and
   * sorting.
   */
  private readonly reachableMembers = computed(() => {
    const user = this.user();
    const club = this.club();
    const labels = this.labels() ?? [];
    const reachableMembers = findReachableMembers(this.contacts() ?? [], {
      action: 'newChat',
      user,
      club,
      labels,
      excludedIds: new Set(),
      isAdministrator: this.rights().clubAdmin,
      isManagerOf: this.labelService.createManagerCheck(user),
    });
    const withTeamNames = this.contactUtils.calcAllTeams(reachableMembers, labels, club.addressBookId);
    return this.contactUtils.sortContacts(withTeamNames);
  });
  /** Teams that can be tagged as a whole. There are none until all members are loaded. */
  private readonly teams = computed(() => {
    // Before loading is complete, a team could lack some of its members, and tagging the "whole
    // team" would silently leave them out.
    if (!this.isAddressBookComplete()) return [];

    const currentTeams = (this.labels() ?? []).filter((label) => isLive(label) && isInCurrentSeason(label));
    const teamsWithMembers = currentTeams.map(({ name, contactLabelId }) => ({
      name,
      members: this.reachableMembers().filter((member) => isInTeam(member, contactLabelId)),
    }));
    // Counts only reachable members. A team of 12 of whom the user can reach one is left out,
    // since its button would do the same as that member's own row.
    return teamsWithMembers.filter(({ members }) => members.length > 1);
  });
  /**
   * Matches against the full lists, so a member beyond the display limit can still be found by
   * typing more.
   */
  protected readonly tagging = computed(() =>
    findTaggedMembers(this.commentText(), this.reachableMembers(), this.teams()),
  );
  /**
   * Shortens only what is displayed: of 45 matches, the first 30 get a row. Teams aren't limited.
   */
  protected readonly shownMembers = computed(() => this.tagging().members.slice(0, MAX_SHOWN_MEMBERS));

  constructor() {
    // Starts loading the remaining members without waiting. Until then, the list works with the
    // contacts that are already there, and without teams.
    void this.addressBook.waitForAllMembers();
  }

  protected isTagged({ userAccountId }: Contact): boolean {
    // Compares ids, because the tagged list comes from the parent and may hold different objects
    // for the same person.
    return this.taggedUserList().some((member) => member.userAccountId === userAccountId);
  }

  /**
   * Also runs when a row that is already ticked is tapped. The new state of the checkbox isn't
   * passed on, so the listener must compare with its own list.
   */
  protected tagMembers(members: Contact[]): void {
    this.userTagged.emit({ members, remainingText: this.tagging().remainingText });
  }
}

/**
 * A label that is no longer live doesn't count, so former members of a team aren't tagged with it.
 */
const isInTeam = ({ addressLabels }: Contact, teamId: number) =>
  addressLabels.some((label) => isLive(label) && label.contactLabelId === teamId);
