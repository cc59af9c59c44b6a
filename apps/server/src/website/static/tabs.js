// Shows one list of matches at a time. Without this script, all lists are shown below each other.
const cards = [...document.querySelectorAll('.result-card-function')];
/** The list that the visitor chose in each card, by the card’s number. Going back from a match restores them. */
const chosen = { ...history.state?.tabs };

for (const tab of document.querySelectorAll('.tab [data-class]')) {
  // The tabs are links in the page, but act as buttons with this script.
  tab.setAttribute('role', 'button');
  tab.setAttribute('aria-pressed', tab.matches('.button-brand'));
  tab.addEventListener('keydown', (event) => {
    if (event.key !== ' ') return;
    event.preventDefault();
    tab.click();
  });
  tab.addEventListener('click', (event) => {
    event.preventDefault();
    const card = tab.closest('.result-card-function');
    for (const other of card.querySelectorAll('.tab [data-class]')) {
      other.classList.toggle('button-brand', other === tab);
      other.classList.toggle('button-border', other !== tab);
      other.setAttribute('aria-pressed', other === tab);
    }
    for (const list of card.querySelectorAll('.list')) list.hidden = !list.matches(tab.dataset.class);
    chosen[cards.indexOf(card)] = tab.dataset.class;
    history.replaceState({ ...history.state, tabs: chosen }, '');
  });
}

for (const [number, list] of Object.entries(chosen)) {
  const tabs = [...(cards[number]?.querySelectorAll('.tab [data-class]') ?? [])];
  tabs.find((tab) => tab.dataset.class === list)?.click();
}
