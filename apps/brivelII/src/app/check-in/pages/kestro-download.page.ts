/*
 * Offers the reports that fit the club and the user as cards, and closes with the key of the
 * chosen one. No file is made here, so the opener has to turn that key into a download.
 */
import { Component, computed, input } from '@angular/core';
import { needsHockeyConsent } from '@app/contacts/data/governing-bodies';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';

/**
 * Each key is also part of the translation keys for a card's title and text, so a new report needs
 * texts under the same name.
 */
type Report = 'marketing' | 'trackTrace' | 'trackTraceEH';

/** Asks which report of the check-ins to download. */
@Component({
  selector: 'app-kestro-download',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'manageClub.kestro.downloadOptions' | translate" />
    <ion-content>
      <p>{{ 'manageClub.kestro.respectPrivacy' | translate }}</p>
      <p class="soft">{{ 'manageClub.kestro.currentReport' | translate }}</p>
      @for (report of reports(); track report) {
        <div class="card">
          <div>
            <h2>
              @if (report === 'trackTraceEH') {
                <img src="assets/gfx/ehSmall.png" alt="" />
              }
              {{ 'manageClub.kestro.reports.' + report + '.title' | translate }}
            </h2>
            <p class="soft">{{ 'manageClub.kestro.reports.' + report + '.text' | translate }}</p>
          </div>
          <ion-button size="small" fill="outline" (click)="close(report)">{{
            'manageClub.kestro.download' | translate
          }}</ion-button>
        </div>
      }
    </ion-content>
  `,
  styles: `
    .card {
      display: flex;
      align-items: center;
      gap: var(--space-3);
    }
    .card > div {
      flex: 1;
    }
    h2 {
      display: flex;
      align-items: center;
      gap: var(--space-2);
      font: var(--text-name);
    }
    img {
      inline-size: 24px;
    }
  `,
})
export class KestroDownloadComponent extends ModalScreen<Report> {
  readonly currentClub = input.required<ClubRecord>();
  readonly currentUser = input.required<CurrentUser>();

  /**
   * Worked out again when the club or the user changes. The order of the array is the order of the
   * cards.
   */
  protected readonly reports = computed((): Report[] => {
    const needsHockeyReport = needsHockeyConsent(this.currentClub(), this.currentUser());
    // The hockey report comes in addition to the other two and doesn't replace them.
    return needsHockeyReport ? ['marketing', 'trackTrace', 'trackTraceEH'] : ['marketing', 'trackTrace'];
  });
}
