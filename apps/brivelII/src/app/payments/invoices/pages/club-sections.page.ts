import { Component, computed, input, linkedSignal } from '@angular/core';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import type { SectionChoice } from '../invoices.screens';

type Use = 'shown' | 'hidden' | 'excluded';

/** Chooses the sections that a table shows, and those whose players it excludes. */
@Component({
  selector: 'app-club-sections',
  imports: [ionic, ModalHeadComponent, ContactLabelIconComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'clubSections.title' | translate" />
    <ion-content>
      @if (canExclude()) {
        <p class="soft">{{ 'clubSections.explain' | translate }}</p>
      }
      <ion-list>
        @for (section of sections(); track section.contactLabelId) {
          <ion-item>
            <app-contact-label-icon slot="start" [contactLabel]="section" />
            <ion-label class="clip">{{ section.name }}</ion-label>
            <ion-select
              slot="end"
              interface="popover"
              [attr.aria-label]="section.name"
              [value]="useOf(section)"
              (ionChange)="use(section, $event.detail.value)"
            >
              @for (way of ways(); track way) {
                <ion-select-option [value]="way">{{ 'clubSections.' + way | translate }}</ion-select-option>
              }
            </ion-select>
          </ion-item>
        }
      </ion-list>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" [disabled]="showsNone()" (click)="show()">{{
          'clubSections.show' | translate
        }}</ion-button>
        <ion-button expand="block" fill="clear" (click)="close({ chosen: [], excluded: [] })">{{
          'clubSections.all' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
})
export class ClubSectionsPage extends ModalScreen<SectionChoice> {
  readonly sections = input.required<ContactLabel[]>();
  readonly chosen = input.required<ContactLabel[]>();
  readonly excluded = input.required<ContactLabel[]>();
  readonly canExclude = input(true);

  protected readonly ways = computed((): Use[] =>
    this.canExclude() ? ['shown', 'hidden', 'excluded'] : ['shown', 'hidden'],
  );
  private readonly uses = linkedSignal(() => {
    const ids = (labels: ContactLabel[]) => new Set(labels.map(({ contactLabelId }) => contactLabelId));
    const [shown, excluded] = [ids(this.chosen()), ids(this.excluded())];
    return new Map(
      this.sections().map(({ contactLabelId: id }): [number, Use] => [
        id,
        excluded.has(id) ? 'excluded' : shown.has(id) || !shown.size ? 'shown' : 'hidden',
      ]),
    );
  });

  /** Whether no section is selected. That isn't allowed here, because an empty list would stand for the whole club. */
  protected readonly showsNone = computed(() => {
    const ways = [...this.uses().values()];
    return !ways.includes('shown') && ways.includes('hidden');
  });

  protected useOf({ contactLabelId }: ContactLabel): Use {
    return this.uses().get(contactLabelId) ?? 'hidden';
  }

  protected use({ contactLabelId }: ContactLabel, way: Use): void {
    this.uses.update((uses) => new Map(uses).set(contactLabelId, way));
  }

  protected async show(): Promise<void> {
    const of = (way: Use) => this.sections().filter((section) => this.useOf(section) === way);
    const [shown, excluded] = [of('shown'), of('excluded')];
    const isAll = shown.length + excluded.length === this.sections().length;
    await this.close({ chosen: isAll ? [] : shown, excluded });
  }
}
