import { NgTemplateOutlet } from '@angular/common';
import {
  afterNextRender,
  afterRenderEffect,
  Component,
  computed,
  effect,
  type ElementRef,
  inject,
  input,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { AppNameService } from '@app/platform/data/app-name.service';
import {
  arrowForward,
  checkmarkCircle,
  chevronBack,
  chevronForward,
  logInOutline,
  menuOutline,
} from '@app/platform/data/first-icons';
import { PlatformService } from '@app/platform/data/platform.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { draftStorageKeys } from '@app/session/data/stored-login.service';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { ionic } from '@app/shared/ionic';
import { Environment } from '@common/environment';
import { firstDefinedValue } from '@common/loadable';
import { wait } from '@common/wait';
import type { ViewWillEnter } from '@ionic/angular';
import { MenuController } from '@ionic/angular/menu-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { catchError, of, switchMap } from 'rxjs';
import { DressingRoomComponent } from '../components/dressing-room.component';
import { IntroSlideComponent } from '../components/intro-slide.component';
import { SignUpComponent } from '../components/sign-up.component';
import { ClubSearchService } from '../data/club-search.service';
import { SqueezePageService } from '../data/squeeze-page.service';

const FIRST_STEP = 0;
const PUBLIC_MENU_ID = 'm1';

/** Adds an entry to the browser's history, so that its back button returns from the form to the introduction. */
function addHistoryEntry(): void {
  history.pushState({ ...history.state, inFlow: true, modal: undefined }, '');
}

/**
 * The first page of the app, with an introduction and the ways to sign in. On a phone, the form to sign in covers the
 * introduction.
 */
@Component({
  selector: 'app-welcome-slides',
  imports: [
    ionic,
    ClubCrestComponent,
    DressingRoomComponent,
    IntroSlideComponent,
    NgTemplateOutlet,
    SignUpComponent,
    TranslatePipe,
  ],
  templateUrl: './welcome-slides.page.html',
  styleUrl: './welcome-slides.page.css',
  // This class applies the app's own colours, even if a new club already has others.
  host: { class: 'club', '(window:popstate)': 'handleBackButton($event)' },
})
export class WelcomeSlidesComponent implements ViewWillEnter {
  private readonly clubSearch = inject(ClubSearchService);
  private readonly resolution = inject(ResolutionService);
  private readonly menu = inject(MenuController);
  /** In the native app, the menu is only for members. */
  protected readonly isBrowser = !inject(PlatformService).isNative;

  // These inputs come from the link that brought the person here.
  readonly freeFolderCode = input('');
  readonly sqpTypeRef = input('');
  readonly referrer = input('');
  /** The code of the club whose invitation the person has followed. */
  readonly club = input('');
  /** Set if the person has already chosen to sign in. */
  readonly login = input<unknown>();

  protected readonly voucher = toSignal(
    toObservable(this.club).pipe(
      switchMap((code) => (code ? this.clubSearch.findByCode(code) : of(undefined))),
      catchError(() => of(undefined)),
    ),
  );
  protected readonly isAppDev = Environment.devApp;

  /** The component for signing in is large, so it is only loaded after the first picture. */
  private readonly signUp = viewChild<SignUpComponent>('signUp');
  private readonly loadedSignUp = toObservable(this.signUp);
  protected readonly shouldLoadSignUp = signal(false);
  private readonly slides = viewChild.required<ElementRef<HTMLElement>>('slides');

  private readonly isMobile = toSignal(this.resolution.isMobileResolutionObs, { requireSync: true });
  protected readonly isDesktop = computed(() => !this.isMobile());
  /** False in Vimbly, which has its own introduction. */
  protected readonly isClubApp = inject(AppNameService).isBrivel();
  protected readonly introSlides = this.isClubApp
    ? (['availability', 'chat', 'fees'] as const)
    : (['results', 'lineUps', 'films'] as const);
  protected readonly reasons = this.isClubApp
    ? ['availability', 'events', 'chat', 'fees']
    : [...this.introSlides];
  protected readonly activeSlide = signal(0);
  /** On a phone, there are two more slides before the introduction. */
  protected readonly firstIntroIndex = computed(() => (this.isDesktop() ? 0 : 2));
  protected readonly isStart = computed(() => this.activeSlide() === 0);
  protected readonly isEnd = computed(
    () => this.activeSlide() === this.firstIntroIndex() + this.introSlides.length - 1,
  );

  private readonly path = location.pathname;
  private readonly isForNewClub = this.path.includes('/create');
  private readonly isStillOnPage = () => location.pathname === this.path;

  protected readonly isLogin = signal(false);
  protected readonly showSignUp = signal(false);
  protected readonly signUpStep = signal(0);
  /** True while the component for signing in is being loaded. */
  private readonly isLoadingSignUp = signal(false);
  protected readonly isSignUpInFront = computed(
    () => this.isLoadingSignUp() || this.isLogin() || this.showSignUp() || !!this.signUp()?.alreadyOnBrivel(),
  );

  constructor() {
    addIcons({ arrowForward, checkmarkCircle, chevronBack, chevronForward, logInOutline, menuOutline });
    const squeezePages = inject(SqueezePageService);
    effect(() => {
      if (this.sqpTypeRef()) {
        squeezePages.setSqpTypeRef(this.sqpTypeRef());
      }
    });
    effect(() => {
      if (this.login()) {
        untracked(() => this.toggleLogin(true));
      }
    });
    // People who have come for an offer start with signing up.
    afterNextRender(() => {
      if (this.isForNewClub) {
        void this.openSignUp((signUp) => signUp.resume());
      } else if (this.freeFolderCode() || this.sqpTypeRef()) {
        this.changeStep(FIRST_STEP);
      } else if (sessionStorage.getItem(draftStorageKeys.phoneLogin)) {
        this.toggleLogin(true);
      }
    });
    let previousFocus: Element | null = null;
    afterRenderEffect(() => {
      if (this.isSignUpInFront()) {
        previousFocus ??= document.activeElement;
        const signUp = this.signUp();
        untracked(() => signUp?.focus());
        if (!history.state?.inFlow) {
          addHistoryEntry();
        }
      } else if (previousFocus instanceof HTMLElement) {
        previousFocus.focus();
        previousFocus = null;
        if (history.state?.inFlow) {
          history.back();
        }
      }
    });
  }

  /** Continues with the new club when the person returns from the page for the code, where they have signed in. */
  ionViewWillEnter(): void {
    const signUp = this.signUp();
    const hasNotStarted = !signUp?.signUpStep();
    if (signUp && hasNotStarted && this.isForNewClub) {
      void this.openSignUp(() => signUp.resume());
    }
  }

  /** Opens the menu with information about Brivel. */
  protected async openMenu(): Promise<void> {
    await this.menu.enable(true, PUBLIC_MENU_ID);
    await this.menu.open(PUBLIC_MENU_ID);
  }

  /** The browser's or device's back button first goes back within the sign-in, before it leaves this page. */
  protected async handleBackButton({ state: newState }: PopStateEvent): Promise<void> {
    const hasLeftSignUp = this.isSignUpInFront() && !newState?.inFlow;
    if (!hasLeftSignUp || !this.isStillOnPage()) return;

    // Wait until the router has handled the back button. It would cancel a navigation that starts earlier.
    await wait(0);
    this.signUp()?.goBack();
    if (this.isSignUpInFront()) {
      addHistoryEntry();
    }
  }

  /** Loads the component for signing in if necessary, and then lets `action` open one of its steps. */
  private async openSignUp(action: (signUp: SignUpComponent) => void | Promise<void>): Promise<void> {
    this.shouldLoadSignUp.set(true);
    this.isLoadingSignUp.set(true);
    const signUp = await firstDefinedValue(this.loadedSignUp);
    try {
      await action(signUp);
    } finally {
      this.isLoadingSignUp.set(false);
    }
  }

  protected reload(): void {
    location.reload();
  }

  protected toggleLogin(isLogin: boolean): void {
    void this.openSignUp((signUp) => signUp.toggleLogin(isLogin));
  }

  protected changeStep(step: number): void {
    void this.openSignUp((signUp) => signUp.changeStep(step));
  }

  protected goToFind(): void {
    void this.openSignUp((signUp) => signUp.jointTeam());
  }

  protected setLoginState(isLogin: boolean): void {
    this.isLogin.set(isLogin);
  }

  /** Called with the current step, or with undefined when the person returns to the introduction. */
  protected updateSteps(step: number | undefined): void {
    this.signUpStep.set(step ?? FIRST_STEP);
    this.showSignUp.set(step !== undefined);
  }

  protected toSignUp(): void {
    void this.openSignUp((signUp) => signUp.changeStep(FIRST_STEP, this.isForNewClub));
  }

  /** Called while the person scrolls to another slide. */
  protected slideChange(): void {
    const { scrollLeft, clientWidth: slideWidth } = this.slides().nativeElement;
    this.activeSlide.set(Math.round(scrollLeft / slideWidth));
  }

  protected turnSlide(direction: 1 | -1): void {
    const slides = this.slides().nativeElement;
    const nextSlide = this.activeSlide() + direction;
    slides.scrollTo({ left: nextSlide * slides.clientWidth });
  }
}
