import { fillFromAddress } from './address-content.ts';

const { serverError } = fillFromAddress(['detail', 'serverError']);
document.getElementById('serverErrorBox')!.classList.toggle('hidden', serverError === '');

const serverAddress = new URLSearchParams(location.hash.slice(1)).get('address') ?? '';
const outcome = document.getElementById('outcome')!;

document.getElementById('tryAgain')!.onclick = () => {
  outcome.textContent = 'Trying…';
  location.assign(serverAddress);
  // The window stays on this page while the server is down, which must not look like a dead button.
  setTimeout(() => {
    outcome.textContent = 'The server still does not answer.';
  }, 1500);
};
document.getElementById('reload')!.onclick = () => location.reload();
