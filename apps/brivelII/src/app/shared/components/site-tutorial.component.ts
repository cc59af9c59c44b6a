/*
 * Loads the tutorial for the requested view on demand and steps through it. The input becomes an
 * observable for the asynchronous import, and the result returns as a signal. `currentStep`
 * combines that signal with the step index, so it is undefined until the tutorial has loaded.
 */
import { Component, computed, input, signal } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { switchMap } from 'rxjs';
import type { SiteTutorialView } from '../data/site-tutorial';
import { ModalScreen } from '../modal.service';
import { SafePipe } from '../pipes/safe.pipe';

/**
 * The dynamic import lets the bundler keep the tutorials out of the initial code.
 */
const importTutorials = () => import('@app/website/data/site-tutorials');

/** Shows how a page of the website editor works, step by step. */
@Component({
  selector: 'app-site-tutorial',
  imports: [ionic, ModalHeadComponent, SafePipe, TranslatePipe],
  templateUrl: './site-tutorial.component.html',
  styleUrl: './site-tutorial.component.css',
})
export class SiteTutorialComponent extends ModalScreen<void> {
  readonly showTutorialFor = input.required<SiteTutorialView>();

  /**
   * If the view changes during loading, `switchMap` drops the earlier result.
   */
  protected readonly tutorial = toSignal(
    toObservable(this.showTutorialFor).pipe(
      switchMap(async (view) => {
        const { siteTutorials } = await importTutorials();
        // A view without its own tutorial gets the one for the site settings.
        return siteTutorials[view] ?? siteTutorials.SITE_SETTINGS;
      }),
    ),
  );
  protected readonly stepIndex = signal(0);
  protected readonly currentStep = computed(() => this.tutorial()?.steps[this.stepIndex()]);

  protected changeStep(change: 1 | -1): void {
    this.stepIndex.update((index) => index + change);
  }
}
