/*
 * Shows the club's concession types and lets the user rename or remove each of them.
 * `typesResource` loads the types, `loadedTypes` leaves out the deleted ones, and `types` gives
 * the template a list that it can loop over in any state. After a successful change the list is
 * loaded again instead of being edited in place. The modal closes without a result.
 */
import { Component, computed, inject, resource } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { Loadable } from '@common/loadable';
import type { ConcessionType } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubProductsService } from '../data/club-products.service';

/** Lists the club's types of concessions, such as "Student". They apply to all products. */
@Component({
  selector: 'app-concession-list',
  imports: [ionic, ModalHeadComponent, LoadingStateComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'concessionList.title' | translate" />
    <ion-content>
      <p class="soft">{{ 'concessionList.explain' | translate }}</p>
      <app-loading-state
        [value]="loadedTypes()"
        emptyTitle="concessionList.none"
        (retry)="typesResource.reload()"
      />
      @if (types().length) {
        <ion-list>
          @for (type of types(); track type.stripeConcessionId) {
            <ion-item>
              <ion-label>{{ type.concessionType }}</ion-label>
              <ion-button
                slot="end"
                fill="clear"
                [attr.aria-label]="'concessionList.rename' | translate: { name: type.concessionType }"
                (click)="rename(type)"
              >
                <ion-icon slot="icon-only" name="create-outline" />
              </ion-button>
              <ion-button
                slot="end"
                fill="clear"
                [attr.aria-label]="'concessionList.remove' | translate: { name: type.concessionType }"
                (click)="remove(type)"
              >
                <ion-icon slot="icon-only" name="trash-outline" />
              </ion-button>
            </ion-item>
          }
        </ion-list>
      }
    </ion-content>
  `,
})
export class ConcessionListModalComponent extends ModalScreen<void> {
  private readonly alerts = inject(AlertsService);
  private readonly products = inject(ClubProductsService);
  private readonly language = inject(LanguageService);

  protected readonly typesResource = resource({ loader: () => this.products.getStripeConcessions() });
  protected readonly loadedTypes = computed<Loadable<ConcessionType[]>>(() => {
    // Undefined as long as the resource has no value. False, if the service answers with it, is
    // passed on as it is.
    const allTypes = this.typesResource.hasValue() ? this.typesResource.value() : undefined;
    // Undefined and false go through unfiltered, so that the loading state can tell them from an
    // empty list. A type counts as deleted only if `deleted` is above 0: a missing value becomes
    // -1 and the type stays, as it does with 0.
    return allTypes && allTypes.filter(({ deleted = -1 }) => !(deleted > 0));
  });
  /**
   * Turns undefined and false into an empty list, so the template hides the list in those states.
   */
  protected readonly types = computed(() => this.loadedTypes() || []);

  protected async rename(type: ConcessionType): Promise<void> {
    const { concessionType } = type;
    const newName = await this.alerts.prompt(
      'concessionList.newName',
      undefined,
      { value: concessionType, attributes: { maxlength: 60 } },
      'productEditor.save',
    );
    // An empty answer or an unchanged name sends no request. The comparison is exact, so a change
    // from "student" to "Student" is still saved.
    if (!newName || newName === concessionType) return;

    const renamedType = await this.products.renameConcession(type, newName);
    // Without a renamed type nothing has changed, so the list stays as it is.
    if (renamedType) {
      this.typesResource.reload();
    }
  }

  protected async remove(type: ConcessionType): Promise<void> {
    // The title is translated here because it contains the type's name. The other two texts are
    // passed as keys.
    const isConfirmed = await this.alerts.confirm(
      this.language.text('concessionList.remove', { name: type.concessionType }),
      'concessionList.removeMessage',
      'productEditor.delete',
    );
    if (!isConfirmed) return;

    // The list is loaded again only if the service returns the deleted type. Otherwise the type
    // stays visible and the user can try again.
    const deletedType = await this.products.deleteConcession(type);
    if (deletedType) {
      this.typesResource.reload();
    }
  }
}
