import { Component, input, linkedSignal } from '@angular/core';
import type { MatchFilterEntry } from '@app/payments/invoices/data/payment-center.service';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { ModalScreen } from '@app/shared/modal.service';
import { IonButton } from '@ionic/angular/ion-button';
import { IonCheckbox } from '@ionic/angular/ion-checkbox';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { TranslatePipe } from '@ngx-translate/core';

/** Which events and teams of a day stand side by side. */
@Component({
  selector: 'app-match-filter',
  imports: [
    ContactLabelIconComponent,
    IonButton,
    IonCheckbox,
    IonContent,
    IonFooter,
    IonItem,
    IonLabel,
    IonList,
    IonToolbar,
    TranslatePipe,
  ],
  template: `
    <ion-content>
      <h2>{{ 'selectionManager.filter.title' | translate }}</h2>
      <ion-list>
        @for (entry of entries(); track entry.customEventFixtureId) {
          <ion-item>
            @if (entry.contactLabel; as label) {
              <app-contact-label-icon slot="start" [contactLabel]="label" />
            }
            <ion-checkbox [checked]="entry.visible" (ionChange)="toggle(entry)">
              <ion-label class="clip">
                <h3 class="clip">{{ entry.title }}</h3>
                <p>
                  {{
                    entry.fakeFixture ? ('selectionManager.noEvent' | translate) : entry.contactLabel?.name
                  }}
                </p>
              </ion-label>
            </ion-checkbox>
          </ion-item>
        }
      </ion-list>
      <p class="soft">{{ 'selectionManager.filter.note' | translate }}</p>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" (click)="close(entries())">{{
          'selectionManager.filter.apply' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
})
export class MatchFilterComponent extends ModalScreen<MatchFilterEntry[]> {
  readonly matches = input.required<MatchFilterEntry[]>();

  protected readonly entries = linkedSignal(() => this.matches());

  protected toggle(entry: MatchFilterEntry): void {
    this.entries.update((entries) =>
      entries.map((one) => (one === entry ? { ...one, visible: !one.visible } : one)),
    );
  }
}
