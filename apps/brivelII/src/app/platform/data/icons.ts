type Icon = HTMLElement & { componentWillLoad(): void };

void hideIconsFromScreenReaders();

/** Hides icons without a label from screen readers, which would announce each of them as "image". */
async function hideIconsFromScreenReaders(): Promise<void> {
  // When a file calls `whenDefined()` directly as it loads, browsers parse the whole file again to record the line. On
  // a cheap phone this takes a third of a second. A call after an `await` avoids it.
  await undefined;
  const iconElement = await customElements.whenDefined('ion-icon');
  const { componentWillLoad } = iconElement.prototype as Icon;
  iconElement.prototype.componentWillLoad = function (this: Icon) {
    if (!this.hasAttribute('aria-label')) {
      this.setAttribute('aria-hidden', 'true');
    }
    componentWillLoad.call(this);
  };
}
