import { Component, computed, inject, input, model, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { LanguageService } from '@app/platform/data/language.service';
import { toWebUrl } from '@app/platform/data/urls';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import { isValidTarget, type LinkTarget, targetName } from '../data/link-target';
import { isWebAddress } from '../data/site-links';
import { WebPagesService } from '../data/web-pages.service';
import { linkOptions } from '../website.screens';

/** While an address is shorter than this, the person is probably still typing, so no error is shown. */
const MIN_LENGTH_TO_CHECK = 5;

/** Adds "https://" to an address if it is missing. */
function completeAddress(text: string): string {
  const address = text.trim();
  const isComplete = isWebAddress(address) || address.includes('@');
  if (isComplete) return address;
  return toWebUrl(address) || address;
}

/** Lets the webmaster choose where a link leads. For another website, a field for its address appears. */
@Component({
  selector: 'app-advance-select-option',
  imports: [ionic, TranslatePipe],
  template: `
    <span class="label" id="{{ id }}">{{ label() | translate }}</span>
    <button type="button" [disabled]="disabled()" [attr.aria-describedby]="id" (click)="chooseTarget($event)">
      <span class="clip" [class.soft]="!targetName()">{{
        targetName() || ('website.links.choose' | translate)
      }}</span>
      <ion-icon name="chevron-down" size="small" />
    </button>
    @if (target().externalDestination) {
      <ion-input
        type="url"
        labelPlacement="stacked"
        [placeholder]="addressHint() | translate"
        [label]="addressLabel() | translate"
        [value]="shownAddress()"
        (ionInput)="changeAddress($event.detail.value ?? '')"
        (ionBlur)="leaveAddress()"
      />
      @if (isInvalid()) {
        <p class="wrong" role="alert">{{ 'website.links.invalid' | translate }}</p>
      }
    }
  `,
  styles: `
    :host {
      display: grid;
      gap: var(--space-2);
      min-inline-size: 0;
    }
    .label {
      font: var(--text-small);
    }
    button {
      display: flex;
      align-items: center;
      gap: var(--space-2);
      min-block-size: 52px;
      padding-inline: var(--space-3);
      border-radius: var(--radius-control);
      background: var(--card);
      box-shadow: inset 0 0 0 1.5px var(--line-strong);
      text-align: start;
    }
    button span {
      flex: 1;
    }
    .wrong {
      color: var(--no);
      font: var(--text-note);
    }
  `,
})
export class AdvanceSelectOptionComponent {
  private static count = 0;
  private readonly modals = inject(ModalService);

  readonly target = model.required<LinkTarget>();
  readonly label = input('website.links.to');
  /** The label of the field for another website's address. */
  readonly addressLabel = input('website.links.address');
  readonly addressHint = input('website.links.hint');
  readonly canBeSubMenu = input(false);
  /** The text for a link without a target. Empty if the link needs a target. */
  readonly noTarget = input('');
  readonly hidesTeams = input(false);
  /** Allows only pages of the club's own website. */
  readonly hidesOutside = input(false);
  readonly disabled = input(false);

  private readonly pages = toSignal(inject(WebPagesService).getViewAllPages());
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  protected readonly id = `link-target-${AdvanceSelectOptionComponent.count++}`;
  private readonly fixedNameKey = computed(() => {
    const { externalDestination, isSubmenu, page } = this.target();
    if (externalDestination) return 'website.links.external';
    if (page) return '';
    if (isSubmenu) return 'website.links.subMenu';
    return this.noTarget();
  });
  private readonly language = inject(LanguageService);
  /** The name of the selected page. Empty if nothing is selected. */
  protected readonly targetName = computed(() => {
    const fixedNameKey = this.fixedNameKey();
    if (fixedNameKey) return this.language.text(fixedNameKey);

    const nameOfTeamPage = (kind: string) => this.language.text(`website.links.${kind}`);
    return targetName(this.target(), this.pages() ?? [], this.labels() ?? [], nameOfTeamPage);
  });
  /** True once the person has left the field for the address. */
  protected readonly hasLeftAddressField = signal(false);
  protected readonly isInvalid = computed(() => {
    const minLength = this.hasLeftAddressField() ? 1 : MIN_LENGTH_TO_CHECK;
    return this.target().page.length >= minLength && !isValidTarget(this.target());
  });

  private readonly typedAddress = signal('');
  /** The address in the field. It stays as the person typed it, and gets "https://" when they leave the field. */
  protected readonly shownAddress = computed(() => {
    const { page } = this.target();
    const typedAddress = this.typedAddress();
    const isStillTyped = completeAddress(typedAddress) === page;
    return isStillTyped ? typedAddress : page;
  });

  protected async chooseTarget(tap: Event): Promise<void> {
    const inputs = {
      canBeSubMenu: this.canBeSubMenu(),
      noTarget: this.noTarget(),
      hidesTeams: this.hidesTeams(),
      hidesOutside: this.hidesOutside(),
    };
    const newTarget = await this.modals.open(linkOptions, inputs, { openedBy: tap });
    if (newTarget) {
      this.target.set(newTarget);
    }
  }

  protected changeAddress(text: string): void {
    this.typedAddress.set(text);
    this.target.update((target) => ({ ...target, page: completeAddress(text) }));
  }

  protected leaveAddress(): void {
    this.hasLeftAddressField.set(true);
    this.typedAddress.set('');
  }
}
