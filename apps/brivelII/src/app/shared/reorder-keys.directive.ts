import { afterEveryRender, Directive, ElementRef, inject, input } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { focusAfterRedraw, STEP_BY_KEY } from './move-by-key';

/** Lets people move an entry with the arrow keys, because Ionic's handles only support dragging. */
@Directive({
  selector: 'ion-reorder',
  host: { role: 'button', tabindex: '0', '(keydown)': 'move($event)' },
})
export class ReorderKeysDirective {
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly language = inject(LanguageService);

  /** The name of the entry for screen readers. By default, it is the entry's text. */
  readonly named = input('');

  constructor() {
    afterEveryRender({ read: () => this.updateLabel() });
  }

  private updateLabel(): void {
    const { entry } = this.findEntry();
    const field = entry?.querySelector<HTMLInputElement>('input, textarea');
    const entryText = field ? field.value || field.ariaLabel : entry?.textContent;
    const name = (this.named() || entryText || '').replace(/\s+/g, ' ').trim();
    const label = this.language.text('shared.moveNamed', { name });
    if (this.host.ariaLabel !== label) {
      this.host.ariaLabel = label;
    }
  }

  protected move(event: KeyboardEvent): void {
    const { group, entry } = this.findEntry();
    const step = STEP_BY_KEY[event.key];
    if (!step || !group || !entry) return;

    event.preventDefault();
    const from = [...group.children].indexOf(entry);
    const to = from + step;
    if (!group.children[to]) return;

    // As after dragging, the page calls `complete` with its list, which then gets the new order.
    const complete = (list?: unknown) => {
      if (!Array.isArray(list)) return undefined;
      const [movedItem] = list.splice(from, 1);
      list.splice(to, 0, movedItem);
      return list as unknown[];
    };
    group.dispatchEvent(new CustomEvent('ionReorderEnd', { detail: { from, to, complete } }));
    focusAfterRedraw(() => group.children[to]?.querySelector<HTMLElement>('ion-reorder'));
  }

  private findEntry() {
    const group = this.host.closest('ion-reorder-group');
    const entry = group && [...group.children].find((child) => child.contains(this.host));
    return { group, entry };
  }
}
