import { DestroyRef, Directive, ElementRef, inject, input } from '@angular/core';

const MARGIN_PX = 8;

/** Shows a short text when people point at an element or reach it with the keyboard. */
@Directive({
  selector: '[tooltip]',
  host: {
    '(mouseenter)': 'showTooltip()',
    '(focusin)': 'showTooltip()',
    '(mouseleave)': 'hideTooltip()',
    '(focusout)': 'hideTooltip()',
    '(keydown.escape)': 'hideTooltip()',
    '(click)': 'hideTooltip()',
  },
})
export class TooltipDirective {
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  readonly tooltip = input.required<string>();

  private tooltipElement?: HTMLElement;

  constructor() {
    inject(DestroyRef).onDestroy(() => this.hideTooltip());
  }

  protected showTooltip(): void {
    const isDisabled = this.host.classList.contains('noToolTip');
    if (this.tooltipElement || !this.tooltip() || isDisabled) return;

    const tooltipElement = document.createElement('div');
    tooltipElement.className = 'tooltip';
    tooltipElement.role = 'tooltip';
    tooltipElement.textContent = this.tooltip();
    document.body.append(tooltipElement);
    this.placeTooltip(tooltipElement);
    this.tooltipElement = tooltipElement;
  }

  /** Places the tooltip above the element, or below it if there is too little room above. */
  private placeTooltip(tooltipElement: HTMLElement): void {
    const host = this.host.getBoundingClientRect();
    const topAbove = host.top - tooltipElement.offsetHeight - MARGIN_PX;
    const topBelow = host.bottom + MARGIN_PX;
    const top = topAbove > MARGIN_PX ? topAbove : topBelow;

    const centredLeft = host.left + host.width / 2 - tooltipElement.offsetWidth / 2;
    const maxLeft = innerWidth - tooltipElement.offsetWidth - MARGIN_PX;
    const left = Math.max(MARGIN_PX, Math.min(centredLeft, maxLeft));

    tooltipElement.style.top = `${top}px`;
    tooltipElement.style.left = `${left}px`;
  }

  protected hideTooltip(): void {
    this.tooltipElement?.remove();
    this.tooltipElement = undefined;
  }
}
