import {
  Component,
  computed,
  DestroyRef,
  effect,
  type ElementRef,
  inject,
  input,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ClipboardService } from '@app/platform/data/clipboard.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubRegisterService } from '@app/registration/data/club-register.service';
import { createAssumedLoginLink } from '@app/session/data/assumed-login';
import { UserAccountService } from '@app/session/data/user-account.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Environment } from '@common/environment';
import { birthdayToIsoDate } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { ViewDidEnter, ViewWillEnter, ViewWillLeave } from '@ionic/angular';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, fromEvent } from 'rxjs';
import { type Shape, ShapeButtonsComponent } from '../components/shape-buttons.component';
import { createSampleDetails, parsePreviewStep, type PreviewStep } from '../data/sample-details';
import { SampleMemberService } from '../data/sample-member.service';

interface SampleRow {
  label: string;
  text: string;
  /** True if the previewed page has already filled this in. */
  isFilledIn?: boolean;
  /** The message that enters the text on the previewed page. */
  command?: { action: string; data: object };
}

/** A row that is written to an input field of the previewed page. */
const createInputRow = (label: string, text: string, inputIndex: number): SampleRow => ({
  label,
  text,
  command: { action: 'INSERT', data: { theString: text, formSelector: '.brivelForm', inputIndex } },
});

/** A row that is written to a control of the form with the guardian's details. */
const createFormRow = (label: string, text: string, theControl: string): SampleRow => ({
  label,
  text,
  command: { action: 'PARENTWRITE', data: { theString: text, theForm: 'myDetailsForm', theControl } },
});

/** A team's code is its id, written in base 29. */
const TEAM_CODE_BASE = 29;
const SEARCH_TIMEOUT_MS = 30_000;
/** How long the frame shows an empty page before the next one. */
const EMPTY_PAGE_MS = 100;

/** A preview of the whole registration in a frame, with the data of a test member. */
@Component({
  selector: 'app-full-preview',
  imports: [ionic, ShapeButtonsComponent, TranslatePipe],
  templateUrl: './full-preview.page.html',
  styleUrls: ['./preview-frame.css', './full-preview.page.css'],
})
export class FullPreviewComponent implements ViewWillEnter, ViewDidEnter, ViewWillLeave {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly clipboard = inject(ClipboardService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly navigation = inject(NavController);
  private readonly clubRegister = inject(ClubRegisterService);
  private readonly samples = inject(SampleMemberService);
  private readonly toasts = inject(ToastService);

  /** "club", or the id of a team. */
  readonly previewType = input('club');

  private readonly theFrame = viewChild<ElementRef<HTMLIFrameElement>>('frame');
  protected readonly responsiveShape = signal<Shape>('desktop');
  protected readonly childPage = signal<PreviewStep>('');
  /** The code of the team whose page is shown. */
  private readonly teamCode = signal('');
  private readonly currentClub = toSignal(this.account.clubService.currentClub, { requireSync: true });
  private readonly currentUser = toSignal(this.account.currentUser, { requireSync: true });
  private readonly sampleDetails = computed(() =>
    createSampleDetails(
      this.currentUser(),
      this.currentClub().club,
      Environment.registrationPreview.sampleMailDomain,
    ),
  );
  private hasEntered = false;

  /** The data that the person can enter in the current step. */
  protected readonly rows = computed<SampleRow[]>(() => {
    const { firstName, lastName, primaryMob, primaryEmail, relation, occupation, postCode } =
      this.sampleDetails();
    switch (this.childPage()) {
      case 'adultProfile':
        return [
          createInputRow('firstName', firstName, 0),
          createInputRow('lastName', lastName, 1),
          {
            label: 'mobile',
            text: primaryMob,
            command: { action: 'INSERTMOB', data: { theString: primaryMob } },
          },
          createInputRow('email', primaryEmail, 2),
        ];
      case 'joinTeamLandingPage':
        return [{ label: 'teamCode', text: this.teamCode() }];
      case 'GuardianDetails':
        return [
          createFormRow('relation', relation, 'relationshipToPlayer'),
          createFormRow('occupation', occupation, 'occupation'),
          createFormRow('postCode', postCode, 'postCode'),
          { label: 'country', text: this.language.text('regForms.sample.sameCountry'), isFilledIn: true },
        ];
      case 'DependantDetails':
        return [this.createBirthdayRow()];
      default:
        return [];
    }
  });

  /** The birthday of a child, because the step is only for members under 18. */
  private createBirthdayRow(): SampleRow {
    const birthday = this.dates.getLocal().minus({ years: 12 }).toFormat('dd/MM/yyyy');
    const data = {
      theString: birthdayToIsoDate(birthday),
      theForm: 'dependantDetailsForm',
      theControl: 'dob',
    };
    return { label: 'dob', text: birthday, command: { action: 'PARENTWRITE', data } };
  }

  constructor() {
    const isFromFrame = ({ origin, source }: MessageEvent) =>
      origin === this.host && source === this.theFrame()?.nativeElement.contentWindow;
    fromEvent<MessageEvent>(window, 'message')
      .pipe(filter(isFromFrame), takeUntilDestroyed(inject(DestroyRef)))
      .subscribe(({ data }) => this.receiveMessage(data));
    // After a change of size, the preview starts again, because pages only check the size when they open.
    effect(() => {
      this.responsiveShape();
      if (this.hasEntered) {
        untracked(() => void this.resized());
      }
    });
  }

  private get host(): string {
    return Environment.registrationPreview.host;
  }

  ionViewWillEnter(): void {
    document.documentElement.classList.add('noChrome', 'noAlertBanner');
  }

  async ionViewDidEnter(): Promise<void> {
    this.hasEntered = true;
    await this.resized();
  }

  ionViewWillLeave(): void {
    document.documentElement.classList.remove('noChrome', 'noAlertBanner');
  }

  protected async back(): Promise<void> {
    await this.navigation.navigateBack('/app/manage/md/regForms');
  }

  /** Notes which step of the registration the previewed page shows. */
  private receiveMessage(message: unknown): void {
    if (typeof message !== 'string') return;

    const step = parsePreviewStep(message);
    if (step !== undefined) {
      this.childPage.set(step);
    }
    const [, teamCode] = /\/welcome\/joinTeam\/([^/?]+)/.exec(message) ?? [];
    if (teamCode) {
      this.teamCode.set(teamCode);
    }
  }

  /** Starts the preview. If an earlier preview has left a test member, it first asks what to do with them. */
  private async resized(): Promise<void> {
    const sampleMember = await this.loader.withLoader(
      () => this.samples.findSampleMember(this.sampleDetails().primaryEmail),
      SEARCH_TIMEOUT_MS,
      { message: 'regForms.test.checking' },
    );
    const hasFailed = sampleMember === false;
    if (hasFailed) {
      await this.back();
    } else if (sampleMember) {
      await this.askAboutSampleMember(sampleMember);
    } else {
      this.openInFrame(this.firstPagePath());
    }
  }

  private firstPagePath(): string {
    const previewType = this.previewType();
    if (previewType === 'club') {
      return `/club/register/${encodeURIComponent(this.currentClub().club)}`;
    }
    const teamId = previewType;
    const teamCode = this.clubRegister.convertBase(teamId, 10, TEAM_CODE_BASE);
    return `/welcome/joinTeam/${teamCode}`;
  }

  private async askAboutSampleMember(member: Contact): Promise<void> {
    const choice = await this.alerts.ask(
      'regForms.test.found',
      'regForms.test.foundText',
      { cancel: 'regForms.test.exit', login: 'regForms.test.simulate', delete: 'regForms.test.delete' },
      { backdropDismiss: false },
    );
    if (choice === 'login') {
      await this.simulateLogin(member);
      return;
    }

    if (choice === 'delete') {
      const isDeleted = await this.samples.deleteMember(member);
      if (isDeleted) {
        this.openInFrame(this.firstPagePath());
        return;
      }
    }
    await this.back();
  }

  /** Opens the app in the frame as the test member would see it. */
  private async simulateLogin({ userAccountId }: Contact): Promise<void> {
    const userHash = await this.addressBook.createSignInCredential(userAccountId, 'assume');
    if (!userHash) {
      await this.toasts.presentToast('regForms.noPreview');
      return;
    }

    const { club } = this.currentClub();
    this.openInFrame(createAssumedLoginLink({ userAccountId, userHash, lastClubCode: club }));
  }

  /**
   * Opens a page in the frame. The empty page in between makes sure that it loads again even if the address is the
   * same.
   */
  private openInFrame(path: string): void {
    const frame = this.theFrame()?.nativeElement;
    if (!frame || !this.host) return;

    this.childPage.set('');
    frame.src = 'about:blank';
    const openPage = () => {
      frame.src = this.host + path;
    };
    requestAnimationFrame(() => setTimeout(openPage, EMPTY_PAGE_MS));
  }

  protected async copy(text: string): Promise<void> {
    await this.clipboard.write({ string: text });
    await this.toasts.presentToast(this.language.text('regForms.sample.copied', { text }));
  }

  /** Enters a text on the previewed page. */
  protected postMessage(command: NonNullable<SampleRow['command']>): void {
    const previewWindow = this.theFrame()?.nativeElement.contentWindow;
    if (this.host) {
      previewWindow?.postMessage(JSON.stringify(command), this.host);
    }
  }
}
