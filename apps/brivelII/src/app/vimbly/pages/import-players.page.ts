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
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import { teamList } from '../vimbly.screens';

interface ImportCandidate {
  contact: DeviceContact;
  name: string;
  phone: string;
  imported: boolean;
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
  private readonly device = inject(DeviceContactsService);
  private readonly modals = inject(ModalService);
  private readonly roles = inject(ClubRolesService);

  readonly contactLabel = input<ContactLabel>();
  readonly teamsList = input<readonly ContactLabel[]>([]);

  protected readonly rowHeightPx = rowHeight(24, 44);
  protected readonly initials = initials;
  /** Undefined until the contacts are loaded. */
  protected readonly people = signal<readonly ImportCandidate[] | undefined>(undefined);
  protected readonly searchTerm = signal('');
  protected readonly visiblePeople = computed(() => {
    const wanted = normaliseForSearch(this.searchTerm().trim());
    return this.people()?.filter(({ name, phone }) =>
      normaliseForSearch(`${name} ${phone}`).includes(wanted),
    );
  });
  protected readonly selected = signal<readonly ImportCandidate[]>([]);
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
    const [first, ...others] = this.teams();
    const people = this.selected();
    for (const [index, person] of people.entries()) {
      const [known] = toPhoneContacts([person.contact], this.addressBook.currentClub.countryCode);
      let error = '';
      const contact =
        known &&
        (await this.addressBook.inviteUser(
          {
            firstName: known.firstName,
            lastName: known.lastName,
            ...(known.validNumber && { mobileNumber: known.number }),
            email: person.contact.emails?.[0]?.value ?? '',
          },
          first?.contactLabelId ?? -1,
          role?.clubRoleId ?? -1,
          (message, header) => (error = [header, message].filter(Boolean).join(': ')),
        ));
      if (contact) {
        this.imported.update((imported) => [...imported, contact]);
        for (const { contactLabelId } of others) {
          await this.roles.addMember(contact.userAccountId, contactLabelId, role?.clubRoleId ?? -1);
        }
      }
      const outcome = { ...person, imported: !!contact, error: contact ? '' : error };
      this.selected.update((all) => all.map((one) => (one === person ? outcome : one)));
      this.importingPercentage.set(Math.round((100 * (index + 1)) / people.length));
    }
  });

  async ngOnInit(): Promise<void> {
    const contacts = await this.device.getContacts();
    if (!contacts) {
      void this.alerts.showMessage(undefined, 'addMember.notAllowed');
    }
    const people = (contacts ?? []).map((contact): ImportCandidate => {
      const { displayName, name, phoneNumbers } = contact;
      const whole = [name?.givenName, name?.familyName].filter(Boolean).join(' ');
      const phone = phoneNumbers?.[0]?.value ?? '';
      return { contact, name: displayName || whole || phone, phone, imported: false, error: '' };
    });
    this.people.set(people.sort((one, other) => one.name.localeCompare(other.name)));
  }

  protected checkChecked(person: ImportCandidate, isChecked: boolean): void {
    this.remove(person);
    if (isChecked) {
      this.selected.update((selected) => [...selected, person]);
    }
  }

  protected remove(person: ImportCandidate): void {
    this.selected.update((selected) => selected.filter((other) => other !== person));
  }

  protected async addTeam(event: Event): Promise<void> {
    const answer = await this.modals.open(teamList, { teamsList: this.teamsList() }, { openedBy: event });
    if (!answer) return;
    this.removeTeam(answer.pickedTeam);
    this.teams.update((teams) => [...teams, answer.pickedTeam]);
  }

  protected removeTeam({ contactLabelId }: ContactLabel): void {
    this.teams.update((teams) => teams.filter((team) => team.contactLabelId !== contactLabelId));
  }

  protected finished(): void {
    void this.close(this.resultOnDismiss());
  }

  /** Returns everybody who was imported, no matter how the page is closed. */
  protected override resultOnDismiss(): { imported: Contact[] } | undefined {
    const imported = [...this.imported()];
    return imported.length ? { imported } : undefined;
  }
}
