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
import { mailValidator } from '@app/shared/data/validators';
import { FormScreen } from '@app/shared/form-screen';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { fullName } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { IonContent } from '@ionic/angular/ion-content';
import { TranslatePipe } from '@ngx-translate/core';
import { map } from 'rxjs';
import { deviceContacts } from '../contacts.screens';
import { AddressBookService } from '../data/address-book.service';
import { ClubRolesService } from '../data/club-roles.service';
import { type PhoneContact, phoneContacts } from '../data/device-people';
import { JoinLinkService } from '../data/join-link.service';

/** Invites people from the device's address book, or whose details are typed in. Returns the new members. */
@Component({
  selector: 'app-invite-phone-contacts',
  imports: [ionic, ModalHeadComponent, PhoneInputComponent, ReactiveFormsModule, TranslatePipe],
  templateUrl: './invite-phone-contacts.page.html',
  styleUrl: './invite-phone-contacts.page.css',
})
export class InvitePhoneContactsComponent extends FormScreen<Contact[]> {
  private readonly addressBook = inject(AddressBookService);
  private readonly device = inject(DeviceContactsService);
  private readonly language = inject(LanguageService);
  private readonly links = inject(JoinLinkService);
  private readonly modals = inject(ModalService);
  private readonly progress = inject(ProgressService);
  private readonly roles = inject(ClubRolesService);
  private readonly toasts = inject(ToastService);

  /** The team or group that the new members join. Without it, this is the group that accepts everybody. */
  readonly contactLabel = input<ContactLabel>();

  protected readonly country = this.addressBook.currentClub.countryCode;
  protected readonly canRead = this.device.canReadContacts;
  private readonly content = viewChild(IonContent);
  protected readonly people = signal<PhoneContact[]>([]);
  protected readonly chosen = computed(() => this.people().filter(({ selected }) => selected));

  protected readonly form = new FormGroup({
    firstName: new FormControl('', { nonNullable: true, validators: Validators.pattern(/\S/) }),
    lastName: new FormControl('', { nonNullable: true, validators: Validators.pattern(/\S/) }),
    phone: new FormControl<PhoneValue | undefined>(undefined, { nonNullable: true }),
    email: new FormControl('', { nonNullable: true, validators: mailValidator }),
  });
  protected readonly isComplete = toSignal(
    this.form.events.pipe(
      map(() => {
        const { firstName, lastName, phone, email } = this.form.getRawValue();
        return this.form.valid && !!firstName.trim() && !!lastName.trim() && !!(phone || email.trim());
      }),
    ),
    { initialValue: false },
  );
  /**
   * How many people will be invited. This includes the person in the form, who doesn't have to be added to the list
   * first.
   */
  protected readonly count = computed(() => this.chosen().length + Number(this.isComplete()));

  private readonly added: Contact[] = [];
  protected readonly invite = new Task(async () => {
    this.addTyped();
    const entrance = await this.links.entrance(this.contactLabel());
    // Nobody should join a team that wasn't chosen.
    const label = this.contactLabel() || !entrance?.displayTeam ? entrance : undefined;
    const player = await this.roles.playerRole();
    const sent: string[] = [];
    const others: string[] = [];
    await this.progress.each('contacts.adding', this.chosen(), async (person) => {
      const { firstName, lastName, email, number } = person;
      const said = { message: '', header: '' };
      const contact = await this.addressBook.inviteUser(
        { firstName, lastName, email, ...(number && { mobileNumber: number }) },
        label?.contactLabelId ?? -1,
        player?.clubRoleId ?? -1,
        (message, header) => Object.assign(said, { message, header }),
      );
      const text = said.message || said.header;
      // If the refusal is about this person, another attempt would fail, too, so they aren't selected any more.
      if (!contact) {
        const refusal = (said.header && this.familyOf(person)) || text;
        return this.change(person, { refusal, selected: !said.header });
      }

      this.added.push(contact);
      (contact.address.invitationDateTimestamp > 0 ? sent : others).push(text);
      this.people.update((people) => people.filter((other) => other !== person));
    });
    // One message for everybody, because each toast would cover the previous one.
    const count = sent.length;
    const done = count > 1 ? [this.language.text('addMember.sent', { count })] : sent;
    if (count || others.length) {
      void this.toasts.presentToast([...done, ...others].join('. '));
    }
    if (this.people().some(({ refusal }) => refusal)) {
      void this.content()?.scrollToTop(200);
    }
    // People who couldn't be invited stay in the list for another attempt, and incomplete details stay in the form.
    const isLeft = this.people().some(({ selected, refusal }) => selected || refusal);
    if (!isLeft && !this.form.dirty) {
      await this.close(this.added);
    }
  });

  /** The app asks before it closes the page, because a long list may have taken a while to write. */
  protected readonly hasChanges = () => this.count() > 0 || this.isTyped();

  private isTyped(): boolean {
    const { phone, ...texts } = this.form.getRawValue();
    return !!phone || Object.values(texts).some((text) => text.trim());
  }

  protected override confirmDiscard(): Promise<boolean> {
    this.addTyped();
    const count = this.chosen().length;
    if (!count) return super.confirmDiscard();
    const text = (key: string) => this.language.text(`addMember.leave.${key}`, { count });
    return this.alerts.confirm(text('header'), text('message'), text('yes'));
  }

  protected override resultOnDismiss(): Contact[] {
    return this.added;
  }

  /** Adds contacts from the device to the list. */
  protected async addContact(): Promise<void> {
    const read = await this.device.getContacts();
    if (!read) return this.alerts.showMessage(undefined, 'addMember.notAllowed');
    const picked = this.device.isAlreadySelected
      ? read
      : await this.modals.open(deviceContacts, { contacts: read }, { backdropDismiss: false });
    const found = phoneContacts(picked ?? [], this.country);
    this.people.update((people) => [
      ...people,
      ...found.map((person) => ({ ...person, selected: person.validNumber })),
    ]);
  }

  /** Adds the person in the form to the list, and selects them. */
  protected addTyped(): void {
    if (!this.isComplete()) return;

    const { firstName, lastName, phone, email } = this.form.getRawValue();
    const person: PhoneContact = {
      firstName: firstName.trim(),
      lastName: lastName.trim(),
      number: phone?.e164Number ?? '',
      validNumber: !!phone,
      email: email.trim(),
      selected: true,
    };
    const isSame = (one: PhoneContact) =>
      (['firstName', 'lastName', 'number', 'email'] as const).every((field) => one[field] === person[field]);
    // Somebody may have been typed in twice.
    this.people.update((people) => [...people.filter((one) => !isSame(one)), person]);
    this.form.reset();
  }

  /** If the address or number belongs to somebody else, such as a parent, explains how to add a child. */
  private familyOf(person: PhoneContact): string {
    const { email, number } = person;
    const owner = this.addressBook.ownerOf({ email, mobileNumber: number });
    const isOther = owner && fullName(owner) !== fullName(person);
    return isOther ? this.language.text('addMember.ofFamily', { name: fullName(owner) }) : '';
  }

  protected checkSelected(person: PhoneContact, selected: boolean): void {
    this.change(person, { selected });
  }

  private change(person: PhoneContact, change: Partial<PhoneContact>): void {
    this.people.update((people) => people.map((one) => (one === person ? { ...one, ...change } : one)));
  }
}
