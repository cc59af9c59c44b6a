// Shows one list of matches at a time. Without this script, all lists are shown below each other.
const cards = [...document.querySelectorAll('.result-card-function')];
/** The list that the visitor chose in each card, by the card’s number. Going back from a match restores them. */
const chosenLists = { ...history.state?.tabs };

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
    for (const cardTab of card.querySelectorAll('.tab [data-class]')) {
      cardTab.classList.toggle('button-brand', cardTab === tab);
      cardTab.classList.toggle('button-border', cardTab !== tab);
      cardTab.setAttribute('aria-pressed', cardTab === tab);
    }
    for (const list of card.querySelectorAll('.list')) list.hidden = !list.matches(tab.dataset.class);
    chosenLists[cards.indexOf(card)] = tab.dataset.class;
    history.replaceState({ ...history.state, tabs: chosenLists }, '');
  });
}

for (const [number, list] of Object.entries(chosenLists)) {
  const tabs = [...(cards[number]?.querySelectorAll('.tab [data-class]') ?? [])];
  tabs.find((tab) => tab.dataset.class === list)?.click();
}
