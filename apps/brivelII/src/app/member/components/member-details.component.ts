import { Component, computed, DestroyRef, effect, inject, output, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { FormsModule } from '@angular/forms';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { needsHockeyConsent, sharesWithCricketBoard } from '@app/contacts/data/governing-bodies';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { localisedCountryName } from '@app/shared/data/country-names';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { PhonePipe } from '@app/shared/pipes/phone.pipe';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import { clubMembershipOf, parseGender } from '@common/members';
import type { Contact, ContactAddress } from '@common/wire/contacts';
import type { CheckboxCustomEvent, ToggleCustomEvent } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';
import { MemberContactService } from '../data/member-contact.service';
import { joinNotes } from '../data/member-page';
import { MemberProfileService } from '../data/member-profile.service';
import { MemberViewService } from '../data/member-view.service';

type Consent = 'isFirstAider' | 'photoPermission' | 'publicationConsent';

/** Shows what the club knows about a member, as far as the reader may see it. */
@Component({
  selector: 'app-member-details',
  imports: [ionic, FormsModule, PhonePipe, TranslatePipe],
  templateUrl: './member-details.component.html',
  styleUrl: './member-details.component.css',
})
export class MemberDetailsComponent {
  protected readonly view = inject(MemberViewService);
  protected readonly membershipOf = clubMembershipOf;
  protected readonly contacting = inject(MemberContactService);
  private readonly profiles = inject(MemberProfileService);
  private readonly attributes = inject(UserAttributesService);
  private readonly addressBook = inject(AddressBookService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly toasts = inject(ToastService);

  /** The reader wants to write an email to the member. */
  readonly mail = output();

  protected readonly inCentre = computed(() => this.view.adminSource() === 'membersCenter');
  protected readonly concerned = computed(() => this.view.isOwner() || this.view.isManager());
  private readonly administers = computed(
    () => (this.view.isVoucherAdministrator() || this.inCentre()) && !this.view.isDeleted(),
  );

  /** The names of the member's teams that the reader manages. */
  protected readonly managedTeams = computed(() => {
    const user = this.view.currentUser();
    return this.view
      .usersContactLabels()
      .filter(({ contactLabel }) =>
        this.labels.isContactLabelManager(
          user.addressLabels,
          [contactLabel.contactLabelId],
          // Administrators can manage all teams. This removes that right, so that only the teams with a manager's role
          // remain.
          { ...user, voucherAdministrator: false },
        ),
      )
      .map(({ contactLabel }) => contactLabel.name)
      .join(', ');
  });
  protected readonly showEhParticipation = computed(
    () => this.administers() && needsHockeyConsent(this.view.currentClub(), this.view.currentUser()),
  );
  /** Only shown if the club uses the registration with the sport's governing body. */
  protected readonly showNGBReg = computed(
    () => this.administers() && this.view.contact()?.brivelSettings?.ngbRegistration !== undefined,
  );

  protected readonly consents = computed(() => {
    if (this.view.isDeleted()) return [];

    const { photoConsentAdminOnly, publicationConsentAdminOnly } =
      this.view.currentClub().clientSettings ?? {};
    const manages = this.view.isManager() && this.inCentre();
    const mayChange = (adminOnly: unknown) => manages || (this.concerned() && adminOnly === false);
    const open: Record<Consent, boolean> = {
      isFirstAider: this.view.isVoucherAdministrator() && this.inCentre(),
      photoPermission: mayChange(photoConsentAdminOnly),
      publicationConsent: mayChange(publicationConsentAdminOnly),
    };
    return (Object.keys(open) as Consent[]).filter((field) => open[field]);
  });

  protected readonly genderOf = parseGender;
  protected readonly genderOrSex = computed(
    () => this.view.currentClub().registrationSettings?.genderOrSex ?? 'gender',
  );
  protected readonly address = computed(() => {
    const { address1, address2, city, state, postCode, country = '' } = this.view.contact()?.address ?? {};
    const name = localisedCountryName(this.language, country);
    return [address1, address2, city, state, postCode, name].filter(Boolean).join(', ');
  });

  private readonly ecbRows = toSignal(this.attributes.hasAttribute('ecbOptIn'));
  private readonly ecbAnswer = computed(() => {
    const { dravoVoucherId } = this.view.currentClub();
    const rows = this.ecbRows() || [];
    return rows.find((known) => known.dravoVoucherId === dravoVoucherId);
  });
  /** Members who have agreed to share their data can always change this, even if they would no longer be asked. */
  protected readonly showECB = computed(
    () =>
      !!this.ecbAnswer() ||
      sharesWithCricketBoard(this.view.currentClub(), this.view.currentUser(), Environment.demoClub),
  );
  protected readonly ecbOptIn = computed(() => this.ecbAnswer()?.value === 'true');

  protected readonly editingNotes = signal(false);
  protected readonly notes = signal('');
  /** The id of the member's address in this club, to which the notes belong. */
  private notesOf = 0;
  /** The notes as they were last saved. */
  private known = '';

  protected readonly saveEh = new Task((contact: Contact, box: CheckboxCustomEvent) =>
    springsBack(box, this.profiles.updateDateEHConsent(contact)),
  );
  protected readonly saveNgb = new Task((contact: Contact, box: CheckboxCustomEvent) =>
    springsBack(box, this.profiles.updateNGBReg(contact)),
  );
  protected readonly saveECB = new Task(async (box: CheckboxCustomEvent) => {
    const saving = this.attributes.recordAttribute('ecbOptIn', String(!this.ecbOptIn()));
    await springsBack(box, saving);
    if (!(await saving)) {
      await this.toasts.presentToast('contactDetail.wentWrong');
    }
  });
  protected readonly saveNotes = new Task(async (contact: Contact) => {
    const latest = await this.addressBook.requestContact(contact.userAccountId);
    const notes = joinNotes(this.known, this.notes().trim(), latest?.address.notes ?? '');
    if (await this.profiles.saveNotes(contact, notes)) {
      this.editingNotes.set(false);
    }
  });

  constructor() {
    const { unsavedNotes } = this.profiles;
    const opened = effect(() => {
      const { address } = this.view.contact() ?? {};
      if (!address) return;

      opened.destroy();
      const begun = unsavedNotes.get(address.addressId);
      if (begun === undefined) return;

      unsavedNotes.delete(address.addressId);
      this.write(address, begun);
    });
    inject(DestroyRef).onDestroy(() => {
      if (this.editingNotes() && this.notes() !== this.known) {
        unsavedNotes.set(this.notesOf, this.notes());
      }
    });
  }

  /** Saves a member's consent. If the server refuses, the switch returns to its old position. */
  protected async update(
    contact: Contact,
    field: Consent,
    { detail, target }: ToggleCustomEvent,
  ): Promise<void> {
    const { checked } = detail;
    if (checked === !!contact.address[field]) return;
    await springsBack({ detail, target }, this.profiles.update(contact, { [field]: checked }));
  }

  protected async editNotes({ address, userAccountId }: Contact): Promise<void> {
    if (this.editingNotes() || this.view.isDeleted()) return;
    const { notes = '' } = address;
    this.write(address, notes);
    // Another administrator may have changed the notes since this page was opened.
    const [fresh] = await this.addressBook.getMissingContact(userAccountId, true);
    if (fresh && this.editingNotes() && this.notes() === notes) {
      this.write(fresh.address, fresh.address.notes ?? '');
    }
  }

  private write({ addressId, notes = '' }: ContactAddress, text: string): void {
    this.notesOf = addressId;
    this.known = notes;
    this.notes.set(text);
    this.editingNotes.set(true);
  }
}

/** Resets a checkbox or switch if its value couldn't be saved. */
async function springsBack(
  { target, detail }: Pick<CheckboxCustomEvent | ToggleCustomEvent, 'target' | 'detail'>,
  saving: Promise<unknown>,
): Promise<void> {
  const saved = await saving.catch((error) => {
    target.checked = !detail.checked;
    throw error;
  });
  if (!saved) {
    target.checked = !detail.checked;
  }
}
