// Shows one list of matches at a time. Without it all of them stand below each other.
for (const tab of document.querySelectorAll('.tab [data-class]')) {
  // They are links only where nothing happens at a tap.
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
  });
}
