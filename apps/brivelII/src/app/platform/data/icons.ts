type Icon = HTMLElement & { componentWillLoad(): void };

/** An icon without a label is an ornament. A screen reader would stop at each one and say "image". */
void customElements.whenDefined('ion-icon').then((icon) => {
  const { componentWillLoad } = icon.prototype as Icon;
  icon.prototype.componentWillLoad = function (this: Icon) {
    if (!this.hasAttribute('aria-label')) this.setAttribute('aria-hidden', 'true');
    componentWillLoad.call(this);
  };
});
