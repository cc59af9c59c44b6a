type Icon = HTMLElement & { componentWillLoad(): void };

/** Hides icons without a label from screen readers, which would announce each of them as "image". */
void waitForIconElement().then((icon) => {
  const { componentWillLoad } = icon.prototype as Icon;
  icon.prototype.componentWillLoad = function (this: Icon) {
    if (!this.hasAttribute('aria-label')) {
      this.setAttribute('aria-hidden', 'true');
    }
    componentWillLoad.call(this);
  };
});

/**
 * When code outside a function calls `customElements.whenDefined()`, browsers parse the whole file again to record the line. On a
 * cheap phone this takes a third of a second, so the call waits for a microtask first.
 */
async function waitForIconElement(): Promise<CustomElementConstructor> {
  await undefined;
  return customElements.whenDefined('ion-icon');
}
