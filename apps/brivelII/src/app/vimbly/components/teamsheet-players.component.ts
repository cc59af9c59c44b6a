/*
 * Edits two lists in the section data of a post, teamsheet and subStaff, and shows them as one
 * combined list. The inherited data() is the shared state: the computed signals derive the rows,
 * the notes and the counts from it, and the methods write back through update(). Adding and
 * organising both open a modal through previewVisibility and store what it returns, after which
 * the rows are derived again. Adding to a squad post can also change the title in the Layout
 * section. Address book contacts are joined to the rows while these are built and aren't written
 * to the lists.
 */
import { Component, computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, tallSheet } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { isDeletedMember, isLive } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import type { VimblyPlayersData, VimblyTeamsheetPerson } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { addPeople, mergeTeamChanges } from '../data/organised-lists';
import { PostMatchService } from '../data/post-match.service';
import { refusesPublication } from '../data/published-people.service';
import { sectionOf, VimblySectionScreen } from '../data/sections';
import { VimblyPlayerVisService } from '../data/vimbly-player-vis.service';
import { addPlayers, organiseTeamsheet } from '../vimbly.screens';
import { NameFormatComponent } from './name-format.component';
import { NudgeComponent } from './nudge.component';
import { SectionFrameComponent } from './section-frame.component';
import { UnpublishedComponent } from './unpublished.component';

/**
 * These names are also the keys of the lists in the section data, so remove() can use one both to
 * read and to write the right list.
 */
type ListName = 'teamsheet' | 'subStaff';

/** The section of the builder for the players, substitutes and staff on a post. */
@Component({
  selector: 'app-teamsheet-players',
  imports: [
    ionic,
    NameFormatComponent,
    NudgeComponent,
    SectionFrameComponent,
    TranslatePipe,
    UnpublishedComponent,
    UserImageComponent,
  ],
  template: `
    <app-section-frame [screen]="this" [heading]="isSquad() ? 'teamsheet-squad' : 'teamsheet-players'">
      @if (isOfLastMatch()) {
        <p class="soft">{{ 'Vimbly.builder.components.teamsheet.ofLastMatch' | translate }}</p>
      }
      @if (listedPeople().length) {
        <ul class="people">
          @for (row of listedPeople(); track row.key) {
            <li>
              <app-user-image [width]="56" [contact]="row.portrait" aria-hidden="true" />
              <app-unpublished [contact]="row.contact" />
              <span class="clip">{{ row.person.firstName || row.person.lastName }}</span>
              <button
                type="button"
                [attr.aria-label]="
                  'mediaTags.remove' | translate: { name: row.person.firstName + ' ' + row.person.lastName }
                "
                (click)="remove(row.list, row.index)"
              >
                <ion-icon name="close" />
              </button>
            </li>
          }
        </ul>
        <app-unpublished worded [contact]="memberNotToShow()" />
      } @else {
        <div class="none">
          <ion-icon name="people-outline" />
          <p>{{ 'Vimbly.builder.components.teamsheet.' + (isSquad() ? 'noSquad' : 'nobody') | translate }}</p>
        </div>
      }
      <div class="pair">
        <ion-button fill="outline" [disabled]="addPlayers.running()" (click)="addPlayers.run()">
          <ion-icon slot="start" name="person-add-outline" />
          {{ 'Vimbly.builder.components.teamsheet.addPlayers' | translate }}
        </ion-button>
        <ion-button fill="outline" [disabled]="addPlayers.running()" (click)="organise()">
          <ion-icon slot="start" name="swap-vertical" />
          {{ 'Vimbly.builder.components.teamsheet.organiseTeamsheet' | translate }}
        </ion-button>
      </div>
      @if (listedPeople().length) {
        <p class="soft">
          {{
            'Vimbly.builder.components.teamsheet.count'
              | translate: { players: data().teamsheet?.length ?? 0, others: data().subStaff?.length ?? 0 }
          }}
        </p>
      }
      @if (isSquad()) {
        <div class="card list">
          <app-nudge
            unit="s"
            [label]="'Vimbly.builder.components.media.profileDuration' | translate"
            [value]="data().profileDuration ?? 2.5"
            [min]="2"
            [max]="8"
            [stepSize]="0.5"
            explained
            (changed)="update({ profileDuration: $event })"
            (explain)="explainDuration($event)"
          />
        </div>
      } @else if (listedPeople().length) {
        <h3 class="head">{{ 'Vimbly.builder.components.teamsheet.names' | translate }}</h3>
        <app-name-format [settings]="data()" (changed)="update($event)" />
        <h3 class="head">{{ 'Vimbly.builder.components.teamsheet.besideNames' | translate }}</h3>
        <ion-segment
          [value]="data().displayCol ?? 'shirtNo'"
          (ionChange)="setDisplayFormat($any($event.detail.value))"
        >
          @for (column of columns; track column) {
            <ion-segment-button [value]="column">
              <ion-label>{{ 'Vimbly.builder.components.teamsheet.' + column | translate }}</ion-label>
            </ion-segment-button>
          }
        </ion-segment>
      }
    </app-section-frame>
  `,
  styleUrls: ['./sections.css', './teamsheet-players.component.css'],
})
export class TeamsheetPlayersComponent extends VimblySectionScreen<'Players'> {
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly events = inject(EventFixtureService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly postMatches = inject(PostMatchService);
  private readonly modals = inject(ModalService);
  private readonly previewVisibility = inject(VimblyPlayerVisService);
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  /**
   * Undefined until the address book first emits. createRow() reads it so that the rows are built
   * again with the members' contacts once these arrive.
   */
  private readonly members = toSignal(this.addressBook.viewAddressBook);

  protected readonly columns = ['shirtNo', 'position', 'blank'] as const;
  /**
   * Squad posts have their own heading, empty text and profile duration, and get their title from
   * updateSquadTitle(). Other types show the settings for names instead.
   */
  protected readonly isSquad = computed(() => this.post().type === 'squad');
  /** The players, followed by the substitutes and staff. */
  protected readonly listedPeople = computed(() => {
    // A missing list counts as empty. The index in a row is the position within its own list, not
    // within the combined one: with 11 players and 2 others, the last row has list 'subStaff' and
    // index 1, not 12. remove() relies on this.
    const { teamsheet = [], subStaff = [] } = this.data();
    return [
      ...teamsheet.map((person, index) => this.createRow(person, 'teamsheet', index)),
      ...subStaff.map((person, index) => this.createRow(person, 'subStaff', index)),
    ];
  });

  /** True if the post shows the players of a previous match, because the team for the new match isn't picked yet. */
  protected readonly isOfLastMatch = computed(() => {
    // pickedFor is the match for which the people in pickedIds were picked. It is compared with
    // the match in the post's EventInfo section, which may be absent.
    const { pickedFor, pickedIds = [] } = this.data();
    const { eventFixtureId } = sectionOf(this.post(), 'EventInfo')?.data ?? {};
    // Without both ids there is nothing to compare, so no note is shown. With pickedFor 41 and a
    // post for match 42, the check goes on to the people; with 42 and 42 it ends here.
    if (!pickedFor || !eventFixtureId || pickedFor === eventFixtureId) return false;
    // One person left from pickedIds is enough to keep the note. It disappears once the last of
    // them has been removed or replaced.
    return this.listedPeople().some(({ person }) => pickedIds.includes(person.userAccountId ?? 0));
  });

  /**
   * The first person on the list who doesn't want to be published or has left the club. A note below the list says
   * which.
   */
  protected readonly memberNotToShow = computed(() => {
    // Rows without a contact give undefined here, which the search below skips.
    const contacts = this.listedPeople().map(({ contact }) => contact);
    return contacts.find((contact) => contact && (refusesPublication(contact) || isDeletedMember(contact)));
  });

  /** Adds the chosen people below those who are already on the list. */
  protected readonly addPlayers = new Task(async () => {
    // The post may have no match, or one whose id isn't positive. The modal still opens then, but
    // with an empty list of invited members.
    const match = await this.postMatches.getMatch(this.post());
    const hasInvitedMembers = !!match && match.eventFixtureId > 0;
    const invitedMembers = hasInvitedMembers ? await this.loadInvitedMembers(match.eventFixtureId) : [];
    // Read after the loading above, so that people who were added while it ran are excluded too.
    const { teamsheet = [], subStaff = [] } = this.data();
    // excludedContacts holds the account ids from both lists. People without an account id are
    // dropped by flatMap, because an empty array adds nothing to the result.
    const inputs = {
      eventFixture: match,
      eventUsers: invitedMembers,
      excludedContacts: [...teamsheet, ...subStaff].flatMap(({ userAccountId }) => userAccountId ?? []),
      selected: [],
      currentUser: this.account.getCurrentUser(),
    };
    const result = await this.previewVisibility.whileHidden(() =>
      this.modals.open(addPlayers, inputs, tallSheet),
    );
    // Closing the modal without a selection leaves the list and the title as they were.
    if (!result || !Array.isArray(result.selected)) return;

    // Calls data() again instead of using the lists from before the modal, so changes made while
    // it was open aren't overwritten.
    this.update({ teamsheet: addPeople(this.data(), result.selected) });
    // The title is worked out from listedPeople, so this has to follow the update of the list.
    if (this.isSquad()) {
      this.updateSquadTitle();
    }
  });

  private createRow(person: VimblyTeamsheetPerson, list: ListName, index: number) {
    const { userAccountId = 0 } = person;
    // Reading the signal here makes listedPeople depend on the address book. Until it has emitted,
    // or for a person without an account id, the contact stored with the person is used.
    const areMembersLoaded = !!this.members();
    const member =
      areMembersLoaded && userAccountId ? this.addressBook.getLoadedContact(userAccountId) : undefined;
    // People who were added only to this post aren't members of the club.
    const contact = member ?? person.contact;
    // The portrait needs some contact-like object even when no contact is known, so the person's
    // own fields stand in, with account id 0 if there is none.
    const portrait = contact ?? { ...person, userAccountId };
    // The list name comes first, so the same position in both lists gives different keys, such as
    // teamsheet0 and subStaff0 for people without an account id.
    const key = `${list}${index}${person.userAccountId ?? ''}`;
    return { person, contact, portrait, list, index, key };
  }

  /**
   * Names a squad after the team of most players. The title stays if it already names the team of at least one player.
   */
  private updateSquadTitle(): void {
    const contacts = this.listedPeople().map(({ contact }) => contact);
    // Flattens the live labels of the listed people into one array. Someone in two teams counts
    // for both, and a row without a contact adds nothing.
    const memberships = contacts.flatMap((contact) => (contact?.addressLabels ?? []).filter(isLive));
    const countPlayers = ({ contactLabelId }: ContactLabel) =>
      memberships.filter((membership) => membership.contactLabelId === contactLabelId).length;
    // While the labels haven't loaded this is empty, so no team is found and the title stays as it
    // is.
    const teams = (this.labels() ?? []).filter((label) => label.displayTeam && isLive(label));
    const teamsWithPlayers = teams.filter((team) => countPlayers(team) > 0);
    const { title = '' } = sectionOf(this.post(), 'Layout')?.data ?? {};
    const isTitleRight = teamsWithPlayers.some(({ name }) => name === title);
    if (isTitleRight) return;

    // Sorts the array that filter() created, so the order of the shared labels isn't touched. With
    // 4 players in one team and 9 in another, 9 - 4 is positive and the team of 9 comes first.
    // Teams of equal size keep the order of the labels.
    const [largestTeam] = teamsWithPlayers.sort(
      (first, second) => countPlayers(second) - countPlayers(first),
    );
    // Undefined if none of the listed people belongs to a live team; the old title then remains.
    if (largestTeam) {
      this.postUpdater().changeSection('Layout', { title: largestTeam.name });
    }
  }

  /** Opens the page to sort and edit the people. */
  protected async organise(): Promise<void> {
    // These lists are what the page starts from. They are kept until it closes, because
    // mergeTeamChanges() compares them with the edited lists and the current data.
    const { teamsheet = [], subStaff = [], staffHeading = '' } = this.data();
    const inputs = {
      teamsheet,
      subStaff,
      staffHeading,
      template: this.post().type,
      sectionData: this.data(),
      socialPost: this.post(),
    };
    // With backdropDismiss off, a tap outside the page doesn't close it and discard the edits.
    const modalStyle = { cssClass: 'modal-fullscreen', backdropDismiss: false };
    const editedLists = await this.previewVisibility.whileHidden(() =>
      this.modals.open(organiseTeamsheet, inputs, modalStyle),
    );
    if (editedLists) {
      // The coach may have picked other players in the meantime.
      this.update(mergeTeamChanges({ teamsheet, subStaff }, editedLists, this.data()));
    }
  }

  /**
   * The index counts within the named list. The filter builds a new array instead of changing the
   * stored one: removing index 1 from [A, B, C] stores [A, C].
   */
  protected remove(listName: ListName, index: number): void {
    const people = this.data()[listName] ?? [];
    const remainingPeople = people.filter((_person, personIndex) => personIndex !== index);
    this.update({ [listName]: remainingPeople });
  }

  /**
   * Skips the update if the column is already stored. A post without a stored column displays
   * 'shirtNo', but choosing that explicitly is still saved, since undefined differs from it.
   */
  protected setDisplayFormat(displayCol: VimblyPlayersData['displayCol']): void {
    if (displayCol !== this.data().displayCol) {
      this.update({ displayCol });
    }
  }

  /**
   * Stops the event here so that the elements around the button don't react to the same tap.
   */
  protected explainDuration(event: Event): void {
    event.stopPropagation();
    void this.moreInfo.moreInfo(event, {
      heading: 'Vimbly.builder.components.media.profileDuration',
      message: 'Vimbly.builder.components.media.profileDurationText',
    });
  }

  /**
   * Joins the invited users with their contacts from the address book. Users whose contact isn't
   * loaded are left out, so the modal receives entries that have a contact.
   */
  private async loadInvitedMembers(eventFixtureId: number) {
    const invitedUsers = await this.events.loadInvitedOrStored(eventFixtureId);
    return invitedUsers.flatMap((user) => {
      const contact = this.addressBook.getLoadedContact(user.userAccountId);
      return contact ? { ...user, contact } : [];
    });
  }
}
