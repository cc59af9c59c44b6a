import { Component, computed, inject, input, signal, viewChild } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { FormControl, FormGroup, ReactiveFormsModule, Validators } from '@angular/forms';
import { DeviceContactsService } from '@app/platform/data/device-contacts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { PhoneInputComponent } from '@app/shared/components/phone-input.component';
import type { PhoneValue } from '@app/shared/data/phone-value';
import { ProgressService } from '@app/shared/data/progress.service';
import { emailValidator } from '@app/shared/data/validators';
import { FormScreen } from '@app/shared/form-screen';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { fullName } from '@common/members';
import type { Contact, ContactLabel, NewContact } from '@common/wire/contacts';
import { IonContent } from '@ionic/angular/ion-content';
import { TranslatePipe } from '@ngx-translate/core';
import { map } from 'rxjs';
import { deviceContacts } from '../contacts.screens';
import { AddressBookService } from '../data/address-book.service';
import { ClubRolesService } from '../data/club-roles.service';
import { type PhoneContact, toPhoneContacts } from '../data/device-people';
import { JoinLinkService } from '../data/join-link.service';

/** Invites people from the device's contacts, and people whose details are typed in. */
@Component({
  selector: 'app-invite-phone-contacts',
  imports: [ionic, ModalHeadComponent, PhoneInputComponent, ReactiveFormsModule, TranslatePipe],
  templateUrl: './invite-phone-contacts.page.html',
  styleUrl: './invite-phone-contacts.page.css',
})
export class InvitePhoneContactsComponent extends FormScreen<Contact[]> {
  private readonly addressBook = inject(AddressBookService);
  private readonly phoneBook = inject(DeviceContactsService);
  private readonly language = inject(LanguageService);
  private readonly joinLinks = inject(JoinLinkService);
  private readonly modals = inject(ModalService);
  private readonly progress = inject(ProgressService);
  private readonly roles = inject(ClubRolesService);
  private readonly toasts = inject(ToastService);

  /** The team or group that the new members join. Without it, the app looks for a group that accepts new members. */
  readonly contactLabel = input<ContactLabel>();

  protected readonly country = this.addressBook.currentClub.countryCode;
  protected readonly canReadContacts = this.phoneBook.canReadContacts;
  private readonly content = viewChild(IonContent);
  protected readonly people = signal<PhoneContact[]>([]);
  protected readonly selectedPeople = computed(() => this.people().filter(({ selected }) => selected));

  protected readonly form = new FormGroup({
    firstName: new FormControl('', { nonNullable: true, validators: Validators.pattern(/\S/) }),
    lastName: new FormControl('', { nonNullable: true, validators: Validators.pattern(/\S/) }),
    phone: new FormControl<PhoneValue | undefined>(undefined, { nonNullable: true }),
    email: new FormControl('', { nonNullable: true, validators: emailValidator }),
  });
  protected readonly isFormComplete = toSignal(
    this.form.events.pipe(
      map(() => {
        const { firstName, lastName, phone, email } = this.form.getRawValue();
        const hasName = !!firstName.trim() && !!lastName.trim();
        const canBeInvited = !!phone || !!email.trim();
        return this.form.valid && hasName && canBeInvited;
      }),
    ),
    { initialValue: false },
  );
  /** How many people will be invited, including the person in the form. */
  protected readonly inviteCount = computed(() => {
    const selectedCount = this.selectedPeople().length;
    return this.isFormComplete() ? selectedCount + 1 : selectedCount;
  });

  private readonly newMembers: Contact[] = [];
  protected readonly invite = new Task(() => this.inviteSelectedPeople());

  private async inviteSelectedPeople(): Promise<void> {
    this.addPersonFromForm();
    const labelId = await this.findLabelToJoin();
    const playerRole = await this.roles.getPlayerRole();
    const roleId = playerRole?.clubRoleId ?? -1;
    const sentMessages: string[] = [];
    const otherMessages: string[] = [];
    await this.progress.runWithProgress('contacts.adding', this.selectedPeople(), async (person) => {
      const { newMember, message } = await this.invitePerson(person, labelId, roleId);
      if (!newMember) return;

      this.newMembers.push(newMember);
      this.people.update((people) => people.filter((other) => other !== person));
      const wasInvitationSent = newMember.address.invitationDateTimestamp > 0;
      if (wasInvitationSent) {
        sentMessages.push(message);
      } else {
        otherMessages.push(message);
      }
    });

    this.showMessages(sentMessages, otherMessages);
    const hasRefusals = this.people().some(({ refusal }) => refusal);
    if (hasRefusals) {
      void this.content()?.scrollToTop(200);
    }
    // People who couldn't be invited stay in the list for another attempt, and incomplete details stay in the form.
    const isAnybodyLeft = hasRefusals || this.selectedPeople().length > 0;
    if (!isAnybodyLeft && !this.form.dirty) {
      await this.close(this.newMembers);
    }
  }

  /** Returns the id of the team or group that the new members join, or -1 if they join none. */
  private async findLabelToJoin(): Promise<number> {
    const label = await this.joinLinks.findGroupToJoin(this.contactLabel());
    // If no team was chosen, the new members must not join one by accident.
    const isOtherTeam = !this.contactLabel() && !!label?.displayTeam;
    if (!label || isOtherTeam) return -1;
    return label.contactLabelId;
  }

  /** Invites a person. If this fails, the reason is shown beside their name in the list. */
  private async invitePerson(
    person: PhoneContact,
    contactLabelId: number,
    clubRoleId: number,
  ): Promise<{ newMember: Contact | false; message: string }> {
    const { firstName, lastName, email, number } = person;
    const details: NewContact = { firstName, lastName, email };
    if (number) {
      details.mobileNumber = number;
    }
    const result = { message: '', header: '' };
    const showResult = (message: string, header: string) => Object.assign(result, { message, header });
    const newMember = await this.addressBook.inviteUser(details, contactLabelId, clubRoleId, showResult);
    const message = result.message || result.header;
    if (!newMember) {
      // A header means that the server has refused this person. Deselect them, because another attempt would fail, too.
      const isPersonRefused = !!result.header;
      const familyExplanation = isPersonRefused ? this.explainFamilyAccount(person) : '';
      this.updatePerson(person, { refusal: familyExplanation || message, selected: !isPersonRefused });
    }
    return { newMember, message };
  }

  /** Shows one message for everybody, because each toast would cover the previous one. */
  private showMessages(sentMessages: string[], otherMessages: string[]): void {
    const count = sentMessages.length;
    const sentSummary = count > 1 ? [this.language.text('addMember.sent', { count })] : sentMessages;
    const messages = [...sentSummary, ...otherMessages];
    if (messages.length) {
      void this.toasts.presentToast(messages.join('. '));
    }
  }

  /** The app asks before it closes the page, because a long list may have taken a while to write. */
  protected readonly hasChanges = () => this.inviteCount() > 0 || this.hasFormInput();

  private hasFormInput(): boolean {
    const { firstName, lastName, phone, email } = this.form.getRawValue();
    return !!phone || [firstName, lastName, email].some((text) => text.trim());
  }

  protected override confirmDiscard(): Promise<boolean> {
    this.addPersonFromForm();
    const count = this.selectedPeople().length;
    if (!count) return super.confirmDiscard();

    const text = (key: string) => this.language.text(`addMember.leave.${key}`, { count });
    return this.alerts.confirm(text('header'), text('message'), text('yes'));
  }

  protected override resultOnDismiss(): Contact[] {
    return this.newMembers;
  }

  /** Adds contacts from the device to the list. */
  protected async addContact(): Promise<void> {
    const contacts = await this.phoneBook.getContacts();
    if (!contacts) {
      await this.alerts.showMessage(undefined, 'addMember.notAllowed');
      return;
    }
    // Browsers have their own contact picker, in which the person has already chosen.
    const chosenContacts = this.phoneBook.isAlreadySelected
      ? contacts
      : await this.modals.open(deviceContacts, { contacts }, { backdropDismiss: false });
    const newPeople = toPhoneContacts(chosenContacts ?? [], this.country).map((person) => ({
      ...person,
      selected: person.validNumber,
    }));
    this.people.update((people) => [...people, ...newPeople]);
  }

  /** Adds the person in the form to the list, and selects them. */
  protected addPersonFromForm(): void {
    if (!this.isFormComplete()) return;

    const { firstName, lastName, phone, email } = this.form.getRawValue();
    const newPerson: PhoneContact = {
      firstName: firstName.trim(),
      lastName: lastName.trim(),
      number: phone?.e164Number ?? '',
      validNumber: !!phone,
      email: email.trim(),
      selected: true,
    };
    // Somebody may have been typed in twice.
    this.people.update((people) => {
      const otherPeople = people.filter((person) => !hasSameDetails(person, newPerson));
      return [...otherPeople, newPerson];
    });
    this.form.reset();
  }

  /** If the contact details belong to somebody else, such as a parent, explains how to add a child. */
  private explainFamilyAccount(person: PhoneContact): string {
    const { email, number } = person;
    const owner = this.addressBook.findMemberByContactDetails({ email, mobileNumber: number });
    if (!owner || fullName(owner) === fullName(person)) return '';
    return this.language.text('addMember.ofFamily', { name: fullName(owner) });
  }

  protected checkSelected(person: PhoneContact, selected: boolean): void {
    this.updatePerson(person, { selected });
  }

  private updatePerson(person: PhoneContact, changes: Partial<PhoneContact>): void {
    this.people.update((people) =>
      people.map((other) => (other === person ? { ...person, ...changes } : other)),
    );
  }
}

function hasSameDetails(person: PhoneContact, otherPerson: PhoneContact): boolean {
  const fields = ['firstName', 'lastName', 'number', 'email'] as const;
  return fields.every((field) => person[field] === otherPerson[field]);
}
