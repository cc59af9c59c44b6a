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
import { ageGroupOf, fullName, isDeletedMember, relativeIds } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { ClubMedia } from '@common/wire/media';
import type { VimblyPlayersData, VimblyPost, VimblyTeamsheetPerson } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { map } from 'rxjs';
import { MediaDropComponent } from '../components/media-drop.component';
import { mediaSettings } from '../data/new-post.service';
import { PostMediaService } from '../data/post-media.service';
import { type DesignPerson, fullNameOf, type PlayerResult, renamePerson } from '../data/teamsheet-names';
import { teamList } from '../vimbly.screens';

type InviteType = 'Player' | 'Guardian' | 'Manager';

const HIDDEN_POSITION = '!hidden';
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

  readonly modify = input(false);
  /** In combination with `modify`: adds a person who isn't on the design yet. */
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
  protected readonly title = computed(() =>
    this.newMember() ? 'addIndividual' : this.person() ? 'modifyPlayer' : 'createPlayer',
  );

  protected readonly inviteTypes: InviteType[] = ['Player', 'Guardian', 'Manager'];
  protected readonly inviteType = signal<InviteType>('Player');
  protected readonly sendInviteImmediately = signal(true);
  protected readonly teams = linkedSignal((): ContactLabel[] => {
    const team = this.contactLabel();
    return team ? [team] : [];
  });
  protected readonly preferredCountries = computed(() => {
    const own = this.account.clubService.getCurrentClub().countryCode.toLowerCase();
    return [...new Set([own, 'us', 'au', 'gb'].filter(Boolean))];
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
  protected readonly canContinue = computed(() => {
    const isValid = this.formValues()?.isValid ?? this.form.valid;
    return isValid && (this.modify() || this.canInvite());
  });

  protected readonly continue = new Task(async () => {
    if (!this.modify()) return this.createMember();
    if (this.forProfile()) {
      const { firstName, lastName, tagLine } = this.form.getRawValue();
      return this.close({ updated: { firstName, lastName, tagLine } });
    }
    const person = this.getEditedPerson();
    await this.close(this.new() ? { added: person } : { updated: person });
  });

  ngOnInit(): void {
    void this.setMissingCountry();
    const {
      firstName = '',
      lastName = '',
      tagLine = '',
      shirtNumber,
      position,
      afters,
    } = this.person() ?? {};
    if (!this.forProfile()) {
      this.form.controls.playerName.addValidators([Validators.required, Validators.minLength(2)]);
    }
    const playerName = this.person() ? fullNameOf({ ...this.person(), firstName, lastName }) : '';
    this.form.patchValue({
      playerName,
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
    if (this.modify() || countryCode || !this.rights().clubAdmin || !BRITISH_COUNTRIES.includes(countryName))
      return;
    await this.account.updateClubWS({ countryCode: 'gb' }, club, 'nowhere');
  }

  protected async addTeam(event: Event): Promise<void> {
    const answer = await this.modals.open(teamList, { teamsList: this.teamsList() }, { openedBy: event });
    const team = answer?.pickedTeam;
    if (!team) return;
    this.removeTeam(team);
    this.teams.update((teams) => [...teams, team]);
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

  protected async addMedia(what: { file?: File; media?: ClubMedia; removeBg?: boolean }): Promise<void> {
    const item = await this.mediaDialogs.addMedia(what);
    if (item) {
      this.setMedia(item, { ...this.getMediaSettings(), maskFilename: undefined });
    }
  }

  protected async changeMedia(event: Event): Promise<void> {
    const answer = await this.mediaDialogs.changeMedia(event);
    if (answer === 'remove') {
      this.setMedia(undefined, this.settings());
    }
    if (answer === 'upload') {
      this.mediaDrop()?.openFilePicker();
    }
    if (answer === 'mediaLibrary') {
      await this.pickMedia();
    }
  }

  protected async alignMedia(item: ClubMedia): Promise<void> {
    const [own, { mediaBase } = {}] = [this.getMediaSettings(), this.sectionData()];
    const settings = await this.mediaDialogs.alignMedia(item, own, this.socialPost(), mediaBase);
    if (settings) {
      this.setMedia(item, settings);
    }
  }

  protected async editMask(item: ClubMedia): Promise<void> {
    const post = this.socialPost();
    if (!post) return;
    const club = this.account.clubService.getCurrentClub();
    const mask = await this.mediaDialogs.editMask(item, this.settings()?.maskFilename, post, club);
    if (mask) {
      this.setMedia(item, { ...this.getMediaSettings(), maskFilename: mask === 'delete' ? undefined : mask });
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

  /** The new picture or video is already uploaded, so it is kept even if the person cancels the form. */
  protected override resultOnDismiss(): PlayerResult | undefined {
    const updated = { ...this.person(), clubMedia: this.media(), mediaSettings: this.settings() };
    return this.hasNewMedia ? { updated } : undefined;
  }

  private getEditedPerson(): VimblyTeamsheetPerson & DesignPerson {
    const { playerName, shirtNo, position, afters, tagLine } = this.form.getRawValue();
    const before = { firstName: '', lastName: '', ...this.person() };
    const isRoleKept = before.position === HIDDEN_POSITION || (this.isSquad() && !before.isStaff);
    return {
      ...renamePerson(before, playerName),
      ...(!this.isSquad() && { shirtNumber: shirtNo }),
      ...(!isRoleKept && { position }),
      ...(this.showAfters() && { afters }),
      ...(this.isSquad() && { tagLine, clubMedia: this.media(), mediaSettings: this.settings() }),
      ...(this.isWebsite() && { useProfileImage: this.useProfileImage() }),
    };
  }

  /** Whether the parent already has a child with this name. A duplicate would get every invitation twice. */
  private hasChildNamed({ dependants }: Contact, name: string): boolean {
    const { addressBookId } = this.account.clubService.getCurrentClub();
    return relativeIds(dependants, addressBookId).some((id) => {
      const child = this.addressBook.getContactSync(id);
      return (
        !!child &&
        !isDeletedMember(child) &&
        !fullName(child).localeCompare(name, undefined, { sensitivity: 'base' })
      );
    });
  }

  /**
   * Asks how to add a child who shares an email address with another member. Only administrators can link the child to
   * a parent. Siblings can share an address, but aren't each other's guardians.
   */
  private askHowToAddChild(child: string, owner: Contact): Promise<'alone' | 'linked' | undefined> {
    const names = { child, parent: fullName(owner) };
    const text = (key: string) => this.language.text(`contacts.child.${key}`, names);
    const alone = text('addAlone');
    if (ageGroupOf(owner) === 'under18') {
      return this.alerts.ask(text('sibling'), text('siblingText'), { alone });
    }
    return this.rights().clubAdmin
      ? this.alerts.ask(text('header'), text('message'), { linked: text('add'), alone })
      : this.alerts.ask(text('header'), text('alone'), { alone });
  }

  private async createMember(): Promise<void> {
    const { playerName, shirtNo, position, email, mobile } = this.form.getRawValue();
    const written = renamePerson({ firstName: '', lastName: '' }, playerName);
    // Members need a first name, so it is used if there is only one name.
    const [firstName, lastName] = written.firstName
      ? [written.firstName, written.lastName]
      : [written.lastName, ''];
    const type = this.inviteType();
    const roles = await firstDefinedValue(this.roles.watchClubRoles());
    const role =
      type === 'Player'
        ? await this.roles.getPlayerRole()
        : roles.find(({ name, isManager }) => (type === 'Manager' ? isManager : name === type));
    const [first, ...others] = this.teams();
    const reached = { email: email.trim(), ...(mobile && { mobileNumber: mobile.e164Number }) };
    const name = fullName({ firstName, lastName });
    const owner = this.addressBook.findMemberByContactDetails(reached);
    // Children often use their parents' address, so the address may already belong to somebody else.
    const isOther = owner && fullName(owner) !== name;
    if (isOther && type === 'Guardian' && owner.address.contactAccount) {
      // The parent's address is stored for the child until the parent opens the invitation and enters their own name.
      const names = { child: fullName(owner), parent: name };
      const text = (key: string) => this.language.text(`contacts.parent.${key}`, names);
      return this.alerts.showMessage(text('header'), text('message'));
    }

    const parent = isOther && type === 'Player' ? owner : undefined;
    if (parent && this.hasChildNamed(parent, name)) {
      const names = { child: name, parent: fullName(parent) };
      const text = (key: string) => this.language.text(`contacts.child.${key}`, names);
      return this.alerts.showMessage(text('known'), text('knownText'));
    }

    const way = parent && (await this.askHowToAddChild(name, parent));
    if (parent && !way) return;

    const contact = await this.addressBook.inviteUser(
      {
        firstName,
        lastName,
        ...(!parent && reached),
        ...(this.newMember() && !this.sendInviteImmediately() && { delayInvite: true }),
        // A number may have been typed before the role was changed to one without numbers.
        address: this.showNumber() ? { position: { shirtNo, position } } : {},
      },
      first?.contactLabelId ?? -1,
      role?.clubRoleId ?? -1,
    );
    if (!contact) return;

    if (parent && way === 'linked') {
      await this.addressBook.addGuardian(contact.userAccountId, parent.userAccountId);
    }
    for (const { contactLabelId } of others) {
      await this.roles.addMember(contact.userAccountId, contactLabelId, role?.clubRoleId ?? -1);
    }
    await this.close({ added: contact });
  }
}
