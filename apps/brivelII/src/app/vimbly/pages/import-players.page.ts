/*
 * Loads the phone's contacts as candidates, lets the user search and select them, and invites the
 * selected ones to the chosen teams. `selected` holds the people to import, and during the import
 * its entries are replaced by copies that carry the outcome. Created members are collected
 * separately in `imported`, which becomes the result of the page. Candidates are compared by
 * object identity, so two contacts with the same name remain separate.
 */
import { CdkFixedSizeVirtualScroll, CdkVirtualForOf, CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import { Component, computed, inject, input, linkedSignal, type OnInit, signal } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubRolesService } from '@app/contacts/data/club-roles.service';
import { toPhoneContacts } from '@app/contacts/data/device-people';
import { AlertsService } from '@app/platform/data/alerts.service';
import { type DeviceContact, DeviceContactsService } from '@app/platform/data/device-contacts.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { initials } from '@app/shared/data/person';
import { rowHeight } from '@app/shared/data/row-height';
import { normaliseForSearch } from '@app/shared/data/search-text';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { Contact, ContactLabel, NewContact } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import { teamList } from '../vimbly.screens';

/** Somebody in the phone's contacts, with the result of their import. */
interface ImportCandidate {
  contact: DeviceContact;
  name: string;
  phone: string;
  /**
   * False before the import and also after a failed one. Only a created member sets it to true.
   */
  imported: boolean;
  /**
   * Stays empty if the import fails without a reported reason.
   */
  error: string;
}

/** Adds people from the phone's contacts to the club as players. */
@Component({
  selector: 'app-import-players',
  imports: [
    ionic,
    ModalHeadComponent,
    CdkFixedSizeVirtualScroll,
    CdkVirtualForOf,
    CdkVirtualScrollViewport,
    TranslatePipe,
  ],
  templateUrl: './import-players.page.html',
  styleUrl: './add-players.page.css',
})
export class PlayerDeviceContactsComponent extends ModalScreen<{ imported: Contact[] }> implements OnInit {
  private readonly addressBook = inject(AddressBookService);
  private readonly alerts = inject(AlertsService);
  private readonly deviceContacts = inject(DeviceContactsService);
  private readonly modals = inject(ModalService);
  private readonly roles = inject(ClubRolesService);

  readonly contactLabel = input<ContactLabel>();
  readonly teamsList = input<readonly ContactLabel[]>([]);

  protected readonly rowHeightPx = rowHeight(24, 44);
  protected readonly initials = initials;
  /** Undefined until the contacts are loaded. */
  protected readonly people = signal<readonly ImportCandidate[] | undefined>(undefined);
  protected readonly searchTerm = signal('');
  /** The people who match the search. */
  protected readonly visiblePeople = computed(() => {
    // The search text and the candidates go through the same normalisation, or they wouldn't be
    // comparable. While the contacts are loading, the result is undefined as well.
    const searchedText = normaliseForSearch(this.searchTerm().trim());
    return this.people()?.filter(({ name, phone }) =>
      normaliseForSearch(`${name} ${phone}`).includes(searchedText),
    );
  });
  protected readonly selected = signal<readonly ImportCandidate[]>([]);
  /**
   * The order matters: the first team receives the invitation, and the others are added
   * afterwards.
   */
  protected readonly teams = linkedSignal((): ContactLabel[] => {
    const team = this.contactLabel();
    return team ? [team] : [];
  });
  protected readonly importing = signal(false);
  protected readonly importingPercentage = signal(0);
  protected readonly imported = signal<readonly Contact[]>([]);

  /** Imports one person after another, to show the result for each. */
  protected readonly import = new Task(async () => {
    const role = await this.roles.getPlayerRole();
    this.importing.set(true);
    // Teams and people are read once, so changes made during the import don't affect the running
    // loop.
    const teams = this.teams();
    const people = this.selected();
    for (const [index, person] of people.entries()) {
      const importedPerson = await this.importPerson(person, teams, role?.clubRoleId ?? -1);
      // Swaps the person for the copy with the result and keeps the position. Somebody who was
      // removed from the selection meanwhile isn't put back.
      this.selected.update((selected) =>
        selected.map((selectedPerson) => (selectedPerson === person ? importedPerson : selectedPerson)),
      );
      // With three people, the steps are 33, 67 and 100.
      this.importingPercentage.set(Math.round((100 * (index + 1)) / people.length));
    }
  });

  /** Invites a person to the first team, and adds them to the other teams. */
  private async importPerson(
    person: ImportCandidate,
    [firstTeam, ...otherTeams]: readonly ContactLabel[],
    playerRoleId: number,
  ): Promise<ImportCandidate> {
    // The conversion takes and returns a list, so one contact is wrapped and the first result is
    // taken. If there is none, the person is marked as not imported.
    const [phoneContact] = toPhoneContacts([person.contact], this.addressBook.currentClub.countryCode);
    if (!phoneContact) return { ...person, imported: false, error: '' };

    const newMember: NewContact = {
      firstName: phoneContact.firstName,
      lastName: phoneContact.lastName,
      email: person.contact.emails?.[0]?.value ?? '',
    };
    // An invalid number is left out, and the invitation is still sent with the name and the email
    // address.
    if (phoneContact.validNumber) {
      newMember.mobileNumber = phoneContact.number;
    }
    let error = '';
    // `inviteUser` reports problems through this callback. The header 'Not added' and the message
    // 'Number in use' become 'Not added: Number in use', and an empty part is dropped together
    // with its colon.
    const rememberError = (message: string, header: string) => {
      error = [header, message].filter(Boolean).join(': ');
    };
    // Without a chosen team, the person is invited with the team id -1.
    const firstTeamId = firstTeam?.contactLabelId ?? -1;
    const member = await this.addressBook.inviteUser(newMember, firstTeamId, playerRoleId, rememberError);
    if (!member) return { ...person, imported: false, error };

    // Stored before the other teams are handled, so that the new member is part of the page's
    // result even if one of those calls throws.
    this.imported.update((importedMembers) => [...importedMembers, member]);
    for (const { contactLabelId } of otherTeams) {
      await this.roles.addMember(member.userAccountId, contactLabelId, playerRoleId);
    }
    return { ...person, imported: true, error: '' };
  }

  async ngOnInit(): Promise<void> {
    const contacts = await this.deviceContacts.getContacts();
    // Without contacts, the user sees a message and the list becomes empty instead of undefined,
    // which ends the loading state.
    if (!contacts) {
      void this.alerts.showMessage(undefined, 'addMember.notAllowed');
    }
    const people = (contacts ?? []).map(toImportCandidate);
    people.sort((first, second) => first.name.localeCompare(second.name));
    this.people.set(people);
  }

  /** Selects a person for the import, or removes them from the selection. */
  protected checkChecked(person: ImportCandidate, isChecked: boolean): void {
    // Removing first prevents duplicates if the same person is checked twice. New people go to the
    // end, so they are imported in the order of selection.
    this.remove(person);
    if (isChecked) {
      this.selected.update((selected) => [...selected, person]);
    }
  }

  protected remove(person: ImportCandidate): void {
    this.selected.update((selected) => selected.filter((selectedPerson) => selectedPerson !== person));
  }

  protected async addTeam(event: Event): Promise<void> {
    const answer = await this.modals.open(teamList, { teamsList: this.teamsList() }, { openedBy: event });
    const team = answer?.pickedTeam;
    if (!team) return;
    // A team that is picked again moves to the end instead of appearing twice. With teams 1 and 2,
    // picking 1 gives 2 and 1, so team 2 now receives the invitation.
    const otherTeams = this.teams().filter(({ contactLabelId }) => contactLabelId !== team.contactLabelId);
    this.teams.set([...otherTeams, team]);
  }

  protected removeTeam({ contactLabelId }: ContactLabel): void {
    this.teams.update((teams) => teams.filter((team) => team.contactLabelId !== contactLabelId));
  }

  protected finished(): void {
    // Uses the same result as a dismissal, so both ways of closing report the same members.
    void this.close(this.resultOnDismiss());
  }

  /** Returns everybody who was imported, no matter how the page is closed. */
  protected override resultOnDismiss(): { imported: Contact[] } | undefined {
    const imported = [...this.imported()];
    // Undefined tells the opener that nobody was added.
    return imported.length ? { imported } : undefined;
  }
}

function toImportCandidate(contact: DeviceContact): ImportCandidate {
  const { displayName, name, phoneNumbers } = contact;
  // Missing parts are filtered out, so a contact with only a given name gets no trailing space.
  const fullName = [name?.givenName, name?.familyName].filter(Boolean).join(' ');
  const phone = phoneNumbers?.[0]?.value ?? '';
  // An empty display name falls back to the full name, and then to the first phone number. A
  // contact with none of these has an empty name and is sorted to the top.
  return { contact, name: displayName || fullName || phone, phone, imported: false, error: '' };
}
