type Icon = HTMLElement & { componentWillLoad(): void };

/** An icon without a label is an ornament. A screen reader would stop at each one and say "image". */
void whenDefined().then((icon) => {
  const { componentWillLoad } = icon.prototype as Icon;
  icon.prototype.componentWillLoad = function (this: Icon) {
    if (!this.hasAttribute('aria-label')) {
      this.setAttribute('aria-hidden', 'true');
    }
    componentWillLoad.call(this);
  };
});

/**
 * A browser notes the line that asks. For one outside of all functions it reads the whole file again, which takes a cheap
 * phone a third of a second.
 */
async function whenDefined(): Promise<CustomElementConstructor> {
  await undefined;
  return customElements.whenDefined('ion-icon');
}
