import { NgTemplateOutlet } from '@angular/common';
import { afterNextRender, Component, type ElementRef, inject, input, output, viewChild } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ResolutionService } from '@app/platform/data/resolution.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubCreation, SignUpStep } from '../data/club-creation.service';

/** The layout of each step: a back button, a title, and the buttons to continue, which are at the bottom on a phone. */
@Component({
  selector: 'app-new-club-step',
  imports: [ionic, NgTemplateOutlet, TranslatePipe],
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
  /** The label of a second button, with which the step can be postponed. */
  readonly laterLabel = input('');
  readonly back = output<void>();
  readonly next = output<void>();
  readonly later = output<void>();

  protected readonly progress = this.creation.signUpStep() / SignUpStep.Payments;

  private readonly title = viewChild.required<ElementRef<HTMLElement>>('title');

  constructor() {
    afterNextRender(() => this.title().nativeElement.focus({ preventScroll: true }));
  }
}
