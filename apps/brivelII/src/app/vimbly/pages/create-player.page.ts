import {
  Component,
  computed,
  inject,
  input,
  linkedSignal,
  type OnInit,
  signal,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { FormControl, FormGroup, ReactiveFormsModule, Validators } from '@angular/forms';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubRolesService } from '@app/contacts/data/club-roles.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { PhoneInputComponent } from '@app/shared/components/phone-input.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import type { PhoneValue } from '@app/shared/data/phone-value';
import { emailValidator } from '@app/shared/data/validators';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { firstDefinedValue } from '@common/loadable';
import { ageGroupOf, fullName, hasRefusedPhotos, isDeletedMember, relativeIds } from '@common/members';
import type { ClubRole, Contact, ContactLabel, NewContact } from '@common/wire/contacts';
import type { ClubMedia } from '@common/wire/media';
import type { VimblyPlayersData, VimblyPost, VimblyTeamsheetPerson } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { map } from 'rxjs';
import { MediaDropComponent } from '../components/media-drop.component';
import { mediaSettings } from '../data/new-post.service';
import { PostMediaService } from '../data/post-media.service';
import {
  type DesignPerson,
  fullNameOf,
  HIDDEN_POSITION,
  type PlayerResult,
  renamePerson,
} from '../data/teamsheet-names';
import { teamList } from '../vimbly.screens';

type InviteType = 'Player' | 'Guardian' | 'Manager';

const BRITISH_COUNTRIES = ['England', 'Wales', 'Scotland'];

/** Creates a new member of the club, or edits a person on a design. */
@Component({
  selector: 'app-vimbly-create-player',
  imports: [
    ionic,
    ModalHeadComponent,
    MediaDropComponent,
    PhoneInputComponent,
    ReactiveFormsModule,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './create-player.page.html',
  styleUrls: ['../components/sections.css', './create-player.page.css'],
})
export class VimblyCreatePlayerPage extends ModalScreen<PlayerResult> implements OnInit {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly addressBook = inject(AddressBookService);
  private readonly modals = inject(ModalService);
  private readonly rights = inject(RightsService).rights;
  private readonly roles = inject(ClubRolesService);
  private readonly mediaDialogs = inject(PostMediaService);
  private readonly toasts = inject(ToastService);

  readonly modify = input(false);
  /** With `modify`, adds a new person to the design instead of editing one. */
  readonly new = input(false);
  readonly forProfile = input(false);
  readonly newMember = input(false);
  readonly person = input<DesignPerson>();
  readonly template = input('');
  readonly sectionData = input<VimblyPlayersData>();
  readonly socialPost = input<VimblyPost>();
  readonly contactLabel = input<ContactLabel>();
  readonly teamsList = input<readonly ContactLabel[]>([]);

  private readonly mediaDrop = viewChild(MediaDropComponent);

  protected readonly isSquad = computed(() => this.template() === 'squad');
  protected readonly isWebsite = computed(() => this.template() === 'websiteSquad');
  protected readonly isEditingPerson = computed(() => this.modify() && !this.new());
  protected readonly isCreatingMember = computed(() => !this.modify());
  private readonly isPositionHidden = computed(() => {
    const { isStaff, position } = this.person() ?? {};
    return !!isStaff && position === HIDDEN_POSITION;
  });
  protected readonly showNumber = computed(
    () => this.inviteType() === 'Player' && !this.isSquad() && !this.forProfile() && !this.isPositionHidden(),
  );
  protected readonly showStaffRole = computed(
    () => this.isSquad() && !!this.person()?.isStaff && !this.isPositionHidden(),
  );
  protected readonly showAfters = computed(
    () =>
      this.isEditingPerson() &&
      !this.forProfile() &&
      !this.isSquad() &&
      !this.isWebsite() &&
      this.person()?.position !== HIDDEN_POSITION,
  );
  /** The last part of the title's translation key. */
  protected readonly title = computed(() => {
    if (this.newMember()) return 'addIndividual';
    return this.person() ? 'modifyPlayer' : 'createPlayer';
  });

  protected readonly inviteTypes: InviteType[] = ['Player', 'Guardian', 'Manager'];
  protected readonly inviteType = signal<InviteType>('Player');
  protected readonly sendInviteImmediately = signal(true);
  protected readonly teams = linkedSignal((): ContactLabel[] => {
    const team = this.contactLabel();
    return team ? [team] : [];
  });
  protected readonly preferredCountries = computed(() => {
    const clubCountry = this.account.clubService.getCurrentClub().countryCode.toLowerCase();
    return [...new Set([clubCountry, 'us', 'au', 'gb'].filter(Boolean))];
  });
  protected readonly refusesPhotos = computed(() => {
    const contact = this.person()?.contact;
    return !!contact && hasRefusedPhotos(contact);
  });
  protected readonly useProfileImage = linkedSignal(() => !!this.person()?.useProfileImage);
  private hasNewMedia = false;
  protected readonly media = linkedSignal(() => this.person()?.clubMedia);
  protected readonly settings = linkedSignal(() => this.person()?.mediaSettings);

  protected readonly form = new FormGroup({
    playerName: new FormControl('', { nonNullable: true }),
    firstName: new FormControl('', { nonNullable: true }),
    lastName: new FormControl('', { nonNullable: true }),
    tagLine: new FormControl('', { nonNullable: true }),
    shirtNo: new FormControl('', { nonNullable: true }),
    position: new FormControl('', { nonNullable: true }),
    afters: new FormControl('', { nonNullable: true }),
    email: new FormControl('', { nonNullable: true, validators: emailValidator }),
    mobile: new FormControl<PhoneValue | undefined>(undefined, { nonNullable: true }),
  });
  private readonly formValues = toSignal(
    this.form.events.pipe(map(() => ({ ...this.form.getRawValue(), isValid: this.form.valid }))),
  );
  protected readonly canInvite = computed(
    () => !!(this.formValues()?.email.trim() || this.formValues()?.mobile),
  );
  /** Managers can only add people to their own teams, so they have to choose one. */
  protected readonly needsTeam = computed(
    () => this.isCreatingMember() && !this.rights().canManageMembers && !this.teams().length,
  );
  protected readonly canContinue = computed(() => {
    const isValid = this.formValues()?.isValid ?? this.form.valid;
    return isValid && (this.modify() || (this.canInvite() && !this.needsTeam()));
  });

  protected readonly continue = new Task(async () => {
    if (!this.modify()) {
      await this.createMember();
    } else if (this.forProfile()) {
      const { firstName, lastName, tagLine } = this.form.getRawValue();
      await this.close({ updated: { firstName, lastName, tagLine } });
    } else {
      const person = this.getEditedPerson();
      await this.close(this.new() ? { added: person } : { updated: person });
    }
  });

  ngOnInit(): void {
    void this.setMissingCountry();
    if (!this.forProfile()) {
      this.form.controls.playerName.addValidators([Validators.required, Validators.minLength(2)]);
    }
    this.fillForm(this.person() ?? {});
  }

  private fillForm(person: DesignPerson): void {
    const { firstName = '', lastName = '', tagLine = '', afters, shirtNumber, position } = person;
    this.form.patchValue({
      playerName: fullNameOf({ ...person, firstName, lastName }),
      firstName,
      lastName,
      tagLine,
      afters: afters ?? '',
      shirtNo: shirtNumber ?? '',
      position: position === HIDDEN_POSITION ? '' : (position ?? ''),
    });
  }

  /** Sets the club's country if it is missing, because phone numbers are read in that country's format. */
  private async setMissingCountry(): Promise<void> {
    const { countryName = '' } = this.account.getCurrentUser();
    const { club, countryCode } = this.account.clubService.getCurrentClub();
    const isBritish = BRITISH_COUNTRIES.includes(countryName);
    const canSetCountry = this.isCreatingMember() && this.rights().clubAdmin;
    if (canSetCountry && !countryCode && isBritish) {
      await this.account.updateClubWS({ countryCode: 'gb' }, club, 'nowhere');
    }
  }

  protected async addTeam(event: Event): Promise<void> {
    const answer = await this.modals.open(teamList, { teamsList: this.teamsList() }, { openedBy: event });
    const team = answer?.pickedTeam;
    if (!team) return;
    const otherTeams = this.teams().filter(({ contactLabelId }) => contactLabelId !== team.contactLabelId);
    this.teams.set([...otherTeams, team]);
  }

  protected removeTeam({ contactLabelId }: ContactLabel): void {
    this.teams.update((teams) => teams.filter((team) => team.contactLabelId !== contactLabelId));
  }

  protected deletePlayer(): void {
    void this.close({ deleted: true });
  }

  /** Chooses a picture or video from the library, which starts in the default position. */
  protected async pickMedia(): Promise<void> {
    const { userAccountId, firstName, lastName } = this.person() ?? {};
    const item = await this.mediaDialogs.pickMedia({ userAccountId, firstName, lastName });
    if (item) {
      this.setMedia(item, mediaSettings({ duration: 0 }));
    }
  }

  /** Uploads a file, or edits an item of the library, and uses the result for this person. */
  protected async addMedia(source: { file?: File; media?: ClubMedia; removeBg?: boolean }): Promise<void> {
    const item = await this.mediaDialogs.addMedia(source);
    if (item) {
      this.setMedia(item, { ...this.getMediaSettings(), maskFilename: undefined });
    }
  }

  protected async changeMedia(event: Event): Promise<void> {
    const choice = await this.mediaDialogs.changeMedia(event);
    if (choice === 'remove') {
      this.setMedia(undefined, this.settings());
    }
    if (choice === 'upload') {
      void this.mediaDrop()?.openFilePicker();
    }
    if (choice === 'mediaLibrary') {
      await this.pickMedia();
    }
  }

  protected async alignMedia(item: ClubMedia): Promise<void> {
    const newSettings = await this.mediaDialogs.alignMedia(
      item,
      this.getMediaSettings(),
      this.socialPost(),
      this.sectionData()?.mediaBase,
    );
    if (newSettings) {
      this.setMedia(item, newSettings);
    }
  }

  protected async editMask(item: ClubMedia): Promise<void> {
    const post = this.socialPost();
    if (!post) return;

    const club = this.account.clubService.getCurrentClub();
    const result = await this.mediaDialogs.editMask(item, this.settings()?.maskFilename, post, club);
    if (result) {
      const maskFilename = result === 'delete' ? undefined : result;
      this.setMedia(item, { ...this.getMediaSettings(), maskFilename });
    }
  }

  /** The settings of this player's picture or video, or the defaults. */
  private getMediaSettings() {
    return this.settings() ?? { ...mediaSettings(), ...this.sectionData()?.mediaDefaults };
  }

  private setMedia(clubMedia: ClubMedia | undefined, settings: VimblyTeamsheetPerson['mediaSettings']): void {
    this.media.set(clubMedia);
    this.settings.set(settings);
    this.hasNewMedia = true;
  }

  /** The new picture or video is already uploaded, so it is kept even if the user cancels the form. */
  protected override resultOnDismiss(): PlayerResult | undefined {
    const updated = { ...this.person(), clubMedia: this.media(), mediaSettings: this.settings() };
    return this.hasNewMedia ? { updated } : undefined;
  }

  private getEditedPerson(): VimblyTeamsheetPerson & DesignPerson {
    const typedTexts = this.form.getRawValue();
    const previousPerson = { firstName: '', lastName: '', ...this.person() };
    const person: VimblyTeamsheetPerson & DesignPerson = renamePerson(previousPerson, typedTexts.playerName);
    if (this.hasPositionField(previousPerson)) {
      person.position = typedTexts.position;
    }
    if (this.showAfters()) {
      person.afters = typedTexts.afters;
    }
    if (this.isWebsite()) {
      person.useProfileImage = this.useProfileImage();
    }
    if (!this.isSquad()) return { ...person, shirtNumber: typedTexts.shirtNo };

    const { tagLine } = typedTexts;
    return { ...person, tagLine, clubMedia: this.media(), mediaSettings: this.settings() };
  }

  /** Whether the person's position can be edited. In a squad, only staff have one. */
  private hasPositionField({ isStaff, position }: DesignPerson): boolean {
    const isPositionHidden = position === HIDDEN_POSITION;
    return !isPositionHidden && (!this.isSquad() || !!isStaff);
  }

  /** Whether the parent already has a child with this name. A duplicate would get every invitation twice. */
  private hasChildNamed({ dependants }: Contact, name: string): boolean {
    const { addressBookId } = this.account.clubService.getCurrentClub();
    const children = relativeIds(dependants, addressBookId).map((id) => this.addressBook.getContactSync(id));
    return children.some((child) => {
      if (!child || isDeletedMember(child)) return false;
      return fullName(child).localeCompare(name, undefined, { sensitivity: 'base' }) === 0;
    });
  }

  /**
   * Asks an administrator whether a new member is a child of the adult who has the same email address or phone number.
   * Nobody else can link two people, so for them the result is `unknown`.
   */
  private async askIfChild(
    childName: string,
    addressOwner: Contact,
  ): Promise<'child' | 'other' | 'unknown' | undefined> {
    const isAdult = ageGroupOf(addressOwner) !== 'under18';
    if (!isAdult || !this.rights().clubAdmin) return 'unknown';

    const names = { child: childName, parent: fullName(addressOwner) };
    const text = (key: string) => this.language.text(`contacts.child.${key}`, names);
    return this.alerts.ask(text('header'), text('message'), { child: text('add'), other: text('addAlone') });
  }

  private async createMember(): Promise<void> {
    const { playerName, shirtNo, position } = this.form.getRawValue();
    const contactDetails = this.getContactDetails();
    const { firstName, lastName } = splitMemberName(playerName);
    const name = fullName({ firstName, lastName });
    const inviteType = this.inviteType();
    const role = await this.findClubRole(inviteType);
    const addressOwner = inviteType === 'Player' ? this.findAddressOwner(contactDetails, name) : undefined;
    if (addressOwner && this.hasChildNamed(addressOwner, name)) {
      return this.explainExistingChild(name, addressOwner);
    }
    const relation = addressOwner && (await this.askIfChild(name, addressOwner));
    if (addressOwner && !relation) return;

    const newMember: NewContact = { firstName, lastName, address: {} };
    if (!addressOwner) {
      Object.assign(newMember, contactDetails);
    }
    if (this.newMember() && !this.sendInviteImmediately()) {
      newMember.delayInvite = true;
    }
    // A number may have been typed before the role was changed to one without numbers.
    if (this.showNumber()) {
      newMember.address = { position: { shirtNo, position } };
    }
    const guardian = relation === 'child' ? addressOwner : undefined;
    const isAdded = await this.inviteMember(newMember, role?.clubRoleId ?? -1, guardian);
    if (isAdded && relation === 'unknown') {
      this.explainMissingAddress(name, addressOwner);
    }
  }

  private getContactDetails(): Pick<NewContact, 'email' | 'mobileNumber'> {
    const { email, mobile } = this.form.getRawValue();
    const contactDetails: Pick<NewContact, 'email' | 'mobileNumber'> = { email: email.trim() };
    if (mobile) {
      contactDetails.mobileNumber = mobile.e164Number;
    }
    return contactDetails;
  }

  /**
   * Finds the member who uses this email address or phone number. For a child, this is often a parent. People who have
   * only been entered with it aren't included, because a family can share an address.
   */
  private findAddressOwner(
    contactDetails: Pick<NewContact, 'email' | 'mobileNumber'>,
    newMemberName: string,
  ): Contact | undefined {
    const addressOwner = this.addressBook.findMemberByContactDetails(contactDetails);
    const isOtherPerson = !!addressOwner && fullName(addressOwner) !== newMemberName;
    return isOtherPerson && !addressOwner.address.contactAccount ? addressOwner : undefined;
  }

  /** Invites a new member, adds them to the chosen teams, and closes the page. */
  private async inviteMember(newMember: NewContact, roleId: number, guardian?: Contact): Promise<boolean> {
    const [firstTeam, ...otherTeams] = this.teams();
    const member = await this.addressBook.inviteUser(newMember, firstTeam?.contactLabelId ?? -1, roleId);
    if (!member) return false;

    if (guardian) {
      await this.addressBook.addGuardian(member.userAccountId, guardian.userAccountId);
    }
    for (const { contactLabelId } of otherTeams) {
      await this.roles.addMember(member.userAccountId, contactLabelId, roleId);
    }
    await this.close({ added: member });
    return true;
  }

  private async findClubRole(inviteType: InviteType): Promise<ClubRole | undefined> {
    const roles = await firstDefinedValue(this.roles.watchClubRoles());
    if (inviteType === 'Player') return this.roles.getPlayerRole();
    if (inviteType === 'Manager') return roles.find(({ isManager }) => isManager);
    return roles.find(({ name }) => name === inviteType);
  }

  /** Says why the club can't reach a new member yet. */
  private explainMissingAddress(name: string, addressOwner: Contact | undefined): void {
    const names = { child: name, parent: addressOwner ? fullName(addressOwner) : '' };
    void this.toasts.presentToastWithOptions(this.language.text('contacts.child.alone', names));
  }

  private explainExistingChild(childName: string, parent: Contact): Promise<void> {
    const names = { child: childName, parent: fullName(parent) };
    const text = (key: string) => this.language.text(`contacts.child.${key}`, names);
    return this.alerts.showMessage(text('known'), text('knownText'));
  }
}

/** Splits a typed name. Members need a first name, so a single name becomes the first name. */
function splitMemberName(typedName: string): { firstName: string; lastName: string } {
  const { firstName, lastName } = renamePerson({ firstName: '', lastName: '' }, typedName);
  return firstName ? { firstName, lastName } : { firstName: lastName, lastName: '' };
}
