import { ApplicationRef, Component, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { FormsModule } from '@angular/forms';
import { AlertsService } from '@app/platform/data/alerts.service';
import { markup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { noUser } from '@app/session/data/user-record';
import { ionic } from '@app/shared/ionic';
import { ProductType } from '@common/product-type';
import { DAY_MS } from '@common/time';
import { wait } from '@common/wait';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { AvailabilityDeadlineComponent } from '../components/availability-deadline.component';
import { CodeBoxesComponent } from '../components/code-boxes.component';
import { ColorPickerComponent } from '../components/color-picker.component';
import { ContactRowComponent } from '../components/contact-row.component';
import { CountryInputComponent } from '../components/country-input.component';
import { DateInputComponent } from '../components/date-input.component';
import { DocsCardComponent } from '../components/docs-card.component';
import { EventCardComponent } from '../components/event-card.component';
import { FeatureCardComponent } from '../components/feature-card.component';
import { NumberInputComponent } from '../components/number-input.component';
import { PhoneInputComponent } from '../components/phone-input.component';
import { ReelsPlayerComponent } from '../components/reels-player.component';
import { RoleChooserComponent } from '../components/role-chooser.component';
import { StandardHeaderComponent } from '../components/standard-header.component';
import { UserImageComponent } from '../components/user-image.component';
import { VimblyHeaderComponent } from '../components/vimbly-header.component';
import { ClubFolderService } from '../data/club-folder.service';
import { GeneralModalService } from '../data/general-modal.service';
import { MoreInfoService } from '../data/more-info.service';
import type { Person } from '../data/person';
import { ProgressService } from '../data/progress.service';
import { ShareToService } from '../data/share-to.service';
import { bottomSheet, ModalService, sidePanel } from '../modal.service';
import {
  cropper,
  imageCrop,
  imagePreview,
  selectContact,
  shareReceived,
  twitterSearch,
} from '../shared.screens';

const createPerson = (userAccountId: number, fullName: string, otherFields: Partial<Person> = {}): Person => {
  const [firstName = '', ...surnames] = fullName.split(' ');
  return { userAccountId, firstName, lastName: surnames.join(' '), ...otherFields };
};

const createEvent = (
  eventFixtureId: number,
  opponent: string,
  daysFromToday: number,
  otherFields: Partial<EventFixture>,
): EventFixture => {
  const startDate = new Date().setHours(14, 0, 0, 0) + daysFromToday * DAY_MS;
  const match = {
    eventFixtureId,
    eventType: 'Fixture',
    title: opponent,
    opponent,
    startDate,
    matchTime: startDate,
    meetTime: -1,
    contactLabelIds: [],
    cancelledDate: -1,
    homeScore: '',
    awayScore: '',
    locationAddress: { addressId: 1, addressBookId: 1, venueName: 'Saltmarsh Ground' },
  };
  return { ...match, ...otherFields } as unknown as EventFixture;
};

/**
 * Shows all shared components, for the pictures in `docs/pieces.md`. This page only exists in builds for developers.
 */
@Component({
  selector: 'app-pieces',
  imports: [
    ionic,
    AvailabilityDeadlineComponent,
    CodeBoxesComponent,
    ColorPickerComponent,
    ContactRowComponent,
    CountryInputComponent,
    DateInputComponent,
    DocsCardComponent,
    FeatureCardComponent,
    EventCardComponent,
    FormsModule,
    NumberInputComponent,
    PhoneInputComponent,
    ReelsPlayerComponent,
    RoleChooserComponent,
    StandardHeaderComponent,
    UserImageComponent,
    VimblyHeaderComponent,
  ],
  templateUrl: './pieces.page.html',
  styleUrl: './pieces.page.css',
})
export class PiecesPage {
  private readonly alerts = inject(AlertsService);
  private readonly modals = inject(ModalService);
  private readonly progress = inject(ProgressService);
  private readonly application = inject(ApplicationRef);
  private readonly general = inject(GeneralModalService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly sharing = inject(ShareToService);
  protected readonly toasts = inject(ToastService);
  private readonly clubs = inject(ClubService);
  private readonly folders = inject(ClubFolderService);

  protected readonly tomorrow = Date.now() + DAY_MS;
  protected readonly user = toSignal(inject(UserAccountService).currentUser, { initialValue: noUser });
  protected readonly people: Person[] = [
    createPerson(7, 'Noor Haddad'),
    createPerson(12, 'Jó Baptista'),
    createPerson(13, 'Íñigo Etxeberria'),
    createPerson(14, 'Mateusz Łuczak'),
    createPerson(15, 'Oluwaseun Adébáyò-Fairweather'),
    createPerson(16, 'Li'),
    createPerson(18, 'Wren Ito'),
    createPerson(21, 'Bo Svensson'),
    createPerson(24, 'Ann Lee'),
  ];
  protected readonly events = [
    createEvent(1, 'Bramble Hill Wanderers', -2, { homeFixture: 'Home', homeScore: '2', awayScore: '2' }),
    createEvent(2, 'Oxley', 1, {
      homeFixture: 'Away',
      responseOptions: { availabilityDeadline: 36_000_000 },
    }),
  ];
  protected readonly members = [
    { teams: 'Women’s 1sts' },
    { teams: 'Under 12 Otters', address: { waitingData: {} } },
    { teams: 'Men’s 1sts, Veterans' },
  ].map((more, at) => ({ address: {}, ...this.people[at + 1], ...more })) as unknown as Contact[];
  protected readonly roles = ['Player', 'Coach', 'Guardian'].map((name) => ({
    name,
    initial: name.charAt(0),
  }));
  protected readonly payers: Person[] = [
    { hasMembership: true, productIds: [5] },
    { hasMembership: true, overdue: true },
    { hasMembership: false },
    { hasMembership: false, notRequired: true },
  ].map((checkedMembership, at) => ({ ...(this.people[at] as Person), checkedMembership }));

  /** Functions that open modals, alerts and menus. Each key is the name of the picture in `docs/pieces.md`. */
  protected readonly demos: Record<string, (event: Event) => unknown> = {
    toast: () => this.toasts.presentToast('Jó <Baptista> is in the team', 'Saved'),
    'toast-with-options': () => this.toasts.presentToastWithOptions('The fee of Íñigo is paid'),
    confirm: () =>
      this.alerts.confirm('Leave the team?', markup`<strong>${'Jó & co'}</strong> will be told.`, 'Leave'),
    'select-contact': async () => {
      void this.modals.open(
        selectContact,
        { members: this.people.map((person) => ({ address: {}, ...person })) as Contact[], title: 'Author' },
        { ...sidePanel, hasPageStack: true },
      );
      await wait(300);
      document.querySelector<HTMLElement>('ion-modal ion-searchbar')?.click();
    },
    'more-info': (event) =>
      this.moreInfo.moreInfo(event, {
        heading: 'Match fee',
        message: 'Players pay it <strong>after</strong> they were picked.',
      }),
    'site-tutorial': () => this.general.openSiteSettingsTutorial('SITE_SETTINGS'),
    'image-preview': () =>
      this.modals.open(
        imagePreview,
        { imageSource: this.user().portraitSource, description: 'Noor' },
        { cssClass: 'image-preview-modal' },
      ),
    'explain-documents': () => this.general.explainClubDocs(this.clubs.getCurrentClub()),
    'free-folder': () => this.folders.openFreeFolderModal('rugbyPack', this.clubs.getCurrentClub()),
    'documents-picker': async () => {
      const { documentsPicker, documentsPickerLook } = await import('@app/club-folders/club-folders.screens');
      await this.modals.open(documentsPicker, { inModal: true }, documentsPickerLook);
    },
    'chat-over-a-page': async () => {
      const { chat } = await import('@app/chats/chats.screens');
      await this.modals.open(chat, { conversationId: 1 });
    },
    'choose-recipients': async () => {
      const { chooseRecipients } = await import('@app/chats/chats.screens');
      await this.modals.open(
        chooseRecipients,
        { recipients: [], showSearchTerm: '', fromShare: false },
        bottomSheet,
      );
    },
    'choose-product-members': async () => {
      const { chooseProductMembers } = await import('@app/chats/chats.screens');
      const callBack = (members: Contact[]) =>
        this.toasts.presentToast(members.map(({ firstName }) => firstName).join(', '));
      await this.modals.open(
        chooseProductMembers,
        { productTypeId: ProductType.Fine, callBack },
        { ...sidePanel, hasPageStack: true },
      );
    },
    'image-crop': () =>
      this.modals.open(imageCrop, {
        whose: 'teamPic',
        updateId: -1,
        title: 'New Team Photo',
        fileName: 'team.jpg',
        width: 500,
        height: 300,
        orientation: undefined,
        roundCrop: false,
        myImage: '/media/scenes/lineUp-2-saltmarsh.svg',
      }),
    cropper: () =>
      this.modals.open(cropper, {
        whose: 'logo',
        title: 'Logo',
        width: 300,
        height: 300,
        inputImage: '/media/crests/saltmarsh.svg',
      }),
    'share-to': async () => {
      const [gold, silver, bronze] = [this.user(), ...this.people.slice(1)] as unknown as Contact[];
      const results = { contactLabel: { name: "Men's 1sts" }, dates: '3 Jun - 9 Jun 24' };
      const scores = { gold, silver, bronze, goldScore: 84_210, silverScore: 71_002.4, bronzeScore: 9 };
      const card = await this.sharing.strivoLeaderBoard({ ...results, ...scores }, 'steps', this.application);
      await wait(1000);
      await this.sharing.shareNow(card, 'strivo', { dismiss: async () => {} });
    },
    'share-received': () =>
      this.modals.open(shareReceived, {
        sharedItem: { dataUrl: this.user().portraitSource, fileName: 'shared' },
      }),
    'twitter-search': () => {
      const users = ['saltmarshfc', 'SaltmarshAthletic', 'saltmarsh_cc'];
      const twitterUsers = users.map((screenName) => ({
        screenName,
        profileImageURLHttps: '/media/crests/saltmarsh.svg',
      }));
      return this.modals.open(twitterSearch, { twitterUsers });
    },
    progress: () => this.progress.runWithProgress('Inviting members', this.people, () => wait(150)),
  };
  protected readonly demoNames = Object.keys(this.demos);
}
