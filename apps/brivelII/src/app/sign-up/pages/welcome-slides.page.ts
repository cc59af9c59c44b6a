import { NgTemplateOutlet } from '@angular/common';
import {
  afterRenderEffect,
  Component,
  computed,
  type ElementRef,
  inject,
  input,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { IonButton, IonContent, IonIcon } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { arrowForward, checkmarkCircle, chevronBack, chevronForward, logInOutline } from 'ionicons/icons';
import { DressingRoomComponent } from '../components/dressing-room.component';
import { IntroSlideComponent } from '../components/intro-slide.component';
import { SignUpComponent } from '../components/sign-up.component';

/** The first screen: what the app is for, and beside it, or over it on a phone, the way in. */
@Component({
  selector: 'app-welcome-slides',
  imports: [
    DressingRoomComponent,
    IntroSlideComponent,
    IonButton,
    IonContent,
    IonIcon,
    NgTemplateOutlet,
    SignUpComponent,
    TranslatePipe,
  ],
  templateUrl: './welcome-slides.page.html',
  styleUrl: './welcome-slides.page.css',
})
export class WelcomeSlidesComponent {
  private readonly resolution = inject(ResolutionService);

  // From the address that brought the person.
  readonly freeFolderCode = input('');
  readonly sqpTypeRef = input('');
  readonly referrer = input('');

  private readonly flow = viewChild.required(SignUpComponent);
  private readonly slides = viewChild.required<ElementRef<HTMLElement>>('slides');

  private readonly isMobile = toSignal(this.resolution.isMobileResolutionObs, { requireSync: true });
  protected readonly isDesktop = computed(() => !this.isMobile());
  protected readonly introSlides = ['availability', 'chat', 'fees'] as const;
  protected readonly activeSlide = signal(0);
  /** On a phone two slides with buttons of their own go before. */
  protected readonly firstIntro = computed(() => (this.isDesktop() ? 0 : 2));
  protected readonly isStart = computed(() => this.activeSlide() === 0);
  protected readonly isEnd = computed(
    () => this.activeSlide() === this.firstIntro() + this.introSlides.length - 1,
  );

  protected readonly isLogin = signal(false);
  protected readonly showSignUp = signal(false);
  protected readonly signUpStep = signal(0);
  protected readonly flowInFront = computed(
    () => this.isLogin() || this.showSignUp() || this.flow().alreadyOnBrivel(),
  );

  constructor() {
    addIcons({ arrowForward, checkmarkCircle, chevronBack, chevronForward, logInOutline });
    let left: Element | null = null;
    afterRenderEffect(() => {
      if (this.flowInFront()) {
        left = document.activeElement;
        untracked(() => this.flow().focus());
      } else if (left instanceof HTMLElement) {
        left.focus();
      }
    });
  }

  protected toggleLogin(on: boolean): void {
    this.flow().toggleLogin(on);
  }

  protected changeStep(step: number): void {
    this.flow().changeStep(step);
  }

  protected goToFind(): void {
    this.flow().jointTeam();
  }

  protected setLoginState(on: boolean): void {
    this.isLogin.set(on);
  }

  protected updateSteps(step: number | undefined): void {
    this.signUpStep.set(step ?? 0);
    this.showSignUp.set(step !== undefined);
  }

  protected toSignUp(): void {
    this.changeStep(0);
  }

  protected slideChange(): void {
    const { scrollLeft, clientWidth } = this.slides().nativeElement;
    this.activeSlide.set(Math.round(scrollLeft / clientWidth));
  }

  protected turn(by: 1 | -1): void {
    const { nativeElement: slides } = this.slides();
    slides.scrollTo({ left: (this.activeSlide() + by) * slides.clientWidth });
  }
}
