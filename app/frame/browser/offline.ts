// The page that the browser shows while the server can't be reached.
const serverUrl = document.getElementById('serverUrl');
if (serverUrl) serverUrl.textContent = location.origin;
document.getElementById('tryAgain')?.addEventListener('click', () => location.reload());

// Whoever waits for the server sees their page as soon as it answers.
setInterval(
  () =>
    fetch('/api/version').then(
      () => location.reload(),
      () => {},
    ),
  3_000,
);
