import { NgTemplateOutlet } from '@angular/common';
import { afterNextRender, Component, type ElementRef, inject, input, output, viewChild } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { IonButton } from '@ionic/angular/ion-button';
import { IonButtons } from '@ionic/angular/ion-buttons';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonProgressBar } from '@ionic/angular/ion-progress-bar';
import { IonSpinner } from '@ionic/angular/ion-spinner';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { chevronBack } from 'ionicons/icons';
import { ClubCreation } from '../data/club-creation.service';

const last = 7;

/** The frame of each step: the way back, the title, and below or at the foot of a phone the ways on. */
@Component({
  selector: 'app-new-club-step',
  imports: [
    IonButton,
    IonButtons,
    IonContent,
    IonFooter,
    IonHeader,
    IonIcon,
    IonProgressBar,
    IonSpinner,
    IonToolbar,
    NgTemplateOutlet,
    TranslatePipe,
  ],
  templateUrl: './new-club-step.component.html',
  styleUrl: './new-club-step.component.css',
})
export class NewClubStepComponent {
  protected readonly creation = inject(ClubCreation);
  protected readonly isMobile = toSignal(inject(ResolutionService).isMobileResolutionObs, {
    requireSync: true,
  });

  readonly heading = input.required<string>();
  readonly help = input('');
  readonly hasBack = input(true);
  readonly nextLabel = input('signUp.club.next');
  readonly nextDisabled = input(false);
  /** A second way on, for who wants to do this another time. */
  readonly laterLabel = input('');
  readonly back = output<void>();
  readonly next = output<void>();
  readonly later = output<void>();

  protected readonly progress = this.creation.signUpStep() / last;

  private readonly title = viewChild.required<ElementRef<HTMLElement>>('title');

  constructor() {
    addIcons({ chevronBack });
    afterNextRender(() => this.title().nativeElement.focus({ preventScroll: true }));
  }
}
