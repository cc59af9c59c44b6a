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

  protected readonly rows = computed<SampleRow[]>(() => {
    const { firstName, lastName, primaryMob, primaryEmail, relation, occupation, postCode } =
      this.sampleDetails();
    const type = (label: string, theString: string, inputIndex: number): SampleRow => ({
      label,
      text: theString,
      command: { action: 'INSERT', data: { theString, formSelector: '.brivelForm', inputIndex } },
    });
    const write = (label: string, theString: string, theControl: string): SampleRow => ({
      label,
      text: theString,
      command: { action: 'PARENTWRITE', data: { theString, theForm: 'myDetailsForm', theControl } },
    });
    if (this.childPage() === 'adultProfile') {
      return [
        type('firstName', firstName, 0),
        type('lastName', lastName, 1),
        {
          label: 'mobile',
          text: primaryMob,
          command: { action: 'INSERTMOB', data: { theString: primaryMob } },
        },
        type('email', primaryEmail, 2),
      ];
    }
    if (this.childPage() === 'joinTeamLandingPage') return [{ label: 'teamCode', text: this.teamCode() }];
    if (this.childPage() === 'DependantDetails') {
      const under18DOB = this.dates.getLocal().minus({ years: 12 }).toFormat('dd/MM/yyyy');
      const data = {
        theString: birthdayToIsoDate(under18DOB),
        theForm: 'dependantDetailsForm',
        theControl: 'dob',
      };
      return [{ label: 'dob', text: under18DOB, command: { action: 'PARENTWRITE', data } }];
    }
    if (this.childPage() !== 'GuardianDetails') return [];
    return [
      write('relation', relation, 'relationshipToPlayer'),
      write('occupation', occupation, 'occupation'),
      write('postCode', postCode, 'postCode'),
      { label: 'country', text: this.language.text('regForms.sample.sameCountry'), isFilledIn: true },
    ];
  });

  constructor() {
    fromEvent<MessageEvent>(window, 'message')
      .pipe(
        filter(
          ({ origin, source }) =>
            origin === this.host && source === this.theFrame()?.nativeElement.contentWindow,
        ),
        takeUntilDestroyed(inject(DestroyRef)),
      )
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

  private receiveMessage(data: unknown): void {
    if (typeof data !== 'string') return;
    const step = parsePreviewStep(data);
    if (step !== undefined) {
      this.childPage.set(step);
    }
    const [, code] = /\/welcome\/joinTeam\/([^/?]+)/.exec(data) ?? [];
    if (code) {
      this.teamCode.set(code);
    }
  }

  /** Starts the preview. If an earlier preview has left a test member, it first asks what to do with them. */
  private async resized(): Promise<void> {
    const look = { message: 'regForms.test.checking' };
    const known = await this.loader.withLoader(
      () => this.samples.findSampleMember(this.sampleDetails().primaryEmail),
      30_000,
      look,
    );
    if (known === false) {
      await this.back();
    } else if (known) {
      await this.askAboutSampleMember(known);
    } else {
      this.openInFrame(this.firstPagePath());
    }
  }

  private firstPagePath(): string {
    const type = this.previewType();
    return type === 'club'
      ? `/club/register/${encodeURIComponent(this.currentClub().club)}`
      : `/welcome/joinTeam/${this.clubRegister.convertBase(type, 10, 29)}`;
  }

  private async askAboutSampleMember(member: Contact): Promise<void> {
    const way = await this.alerts.ask(
      'regForms.test.found',
      'regForms.test.foundText',
      { cancel: 'regForms.test.exit', login: 'regForms.test.simulate', delete: 'regForms.test.delete' },
      { backdropDismiss: false },
    );
    if (way === 'login') {
      await this.simulateLogin(member);
    } else if (way === 'delete' && (await this.samples.deleteMember(member))) {
      this.openInFrame(this.firstPagePath());
    } else {
      await this.back();
    }
  }

  private async simulateLogin({ userAccountId }: Contact): Promise<void> {
    const userHash = await this.addressBook.createSignInCredential(userAccountId, 'assume');
    if (!userHash) return this.toasts.presentToast('regForms.noPreview');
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
    requestAnimationFrame(() => setTimeout(() => (frame.src = this.host + path), 100));
  }

  protected async copy(text: string): Promise<void> {
    await this.clipboard.write({ string: text });
    await this.toasts.presentToast(this.language.text('regForms.sample.copied', { text }));
  }

  protected postMessage(command: NonNullable<SampleRow['command']>): void {
    if (this.host) {
      this.theFrame()?.nativeElement.contentWindow?.postMessage(JSON.stringify(command), this.host);
    }
  }
}
