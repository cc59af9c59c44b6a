/*
 * Fetches a list of features each time the modal has opened, and scrolls it to the entry that
 * `nextFeatureIndex` picks. `load` drives everything: it stores the outcome in `items`, then waits
 * for the list to be drawn before it scrolls and explains the feature in `fromAction`.
 * Independently of that, `goNow` submits the login form for the older web app.
 */
import { Component, type ElementRef, inject, input, signal, viewChild } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { parseRelaxedJson } from '@app/platform/data/relaxed-json';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Environment } from '@common/environment';
import type { Loadable } from '@common/loadable';
import { IonContent } from '@ionic/angular/ion-content';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { OldBrivelService } from '../data/old-brivel.service';
import { oldBrivelLoginUrl, submitLogin } from '../data/old-login-form';
import { nextFeatureIndex, type RoadMapItem, withoutBlanks } from '../data/road-map';

/**
 * In pixels. It must match the height of a drawn row, because the error grows with the index: with
 * rows of 80 pixels, index 5 would scroll 40 pixels too short.
 */
const ROW_HEIGHT = 72;

/** Shows which features of the older web app are already available in this app, with a link to the older one. */
@Component({
  selector: 'app-incomplete-road-map',
  imports: [ionic, LoadingStateComponent, ModalHeadComponent, TranslatePipe],
  templateUrl: './road-map.page.html',
  styleUrl: './road-map.page.css',
})
export class IncompleteRoadMapModalComponent extends ModalScreen<void> {
  private readonly http = inject(HttpService);
  private readonly oldBrivel = inject(OldBrivelService);

  /** The feature that the person was looking for, if this app doesn't have it yet. */
  readonly fromAction = input<string>();

  private readonly content = viewChild.required(IonContent);
  private readonly form = viewChild.required<ElementRef<HTMLFormElement>>('login');

  protected readonly loginUrl = oldBrivelLoginUrl(Environment.oldWebApp);
  /**
   * `undefined` while the request runs, `false` if the response held no list, otherwise the
   * features.
   */
  protected readonly items = signal<Loadable<RoadMapItem[]>>(undefined);

  ionViewDidEnter(): void {
    void this.load();
  }

  protected async load(): Promise<void> {
    this.items.set(undefined);
    const address = 'bweb/features/2019/roadMap.jsp';
    // A failed request becomes a text too, so it ends at the array check below. `ionViewDidEnter`
    // drops the promise, so nobody would handle a rejection.
    const text = await firstValueFrom(this.http.absoluteGetText(address)).catch(() => '');
    const features = parseRelaxedJson(withoutBlanks(text));
    if (!Array.isArray(features)) {
      this.items.set(false);
      return;
    }

    this.items.set(features as RoadMapItem[]);
    // Wait until the list has been drawn.
    setTimeout(() => {
      this.scrollToNextFeature(features);
      this.explainRequestedFeature();
    }, 500);
  }

  private scrollToNextFeature(features: RoadMapItem[]): void {
    // Index 5 gives 5 * 72 = 360. A negative index would give a negative position, so the next
    // line stops at 0.
    const nextFeatureTop = nextFeatureIndex(features) * ROW_HEIGHT;
    void this.content().scrollToPoint(0, Math.max(0, nextFeatureTop), 500);
  }

  private explainRequestedFeature(): void {
    const requestedFeature = this.fromAction();
    if (requestedFeature) {
      void this.oldBrivel.explainMissingFeature(requestedFeature);
    }
  }

  protected goNow(): void {
    // The form is passed as a function, so `submitLogin` decides when to look it up. The login
    // record is created before `submitLogin` starts.
    submitLogin(() => this.form().nativeElement, this.oldBrivel.createLoginRecord());
  }
}
