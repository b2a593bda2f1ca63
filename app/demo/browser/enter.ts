// Opens the demo for a visitor: keeps what the server has put into the page and goes on to the main page. It imports
// nothing, so that it needs no second request.
{
  interface Visit {
    token?: string;
    user?: object;
    companyId?: number;
    companyName?: string;
    brand?: string;
    /** Nothing is ready yet. */
    askAgainMs?: number;
  }

  const visit: Visit = JSON.parse(document.getElementById('demoVisit')!.textContent);
  if (visit.token) {
    // Whoever came before, on this browser, had other companies.
    for (const key of ['currentCompany', 'currentCompanyId', 'currentCompanyName', 'currentCompanyRole']) {
      localStorage.removeItem(key);
      sessionStorage.removeItem(key);
    }
    localStorage.setItem('token', visit.token);
    localStorage.setItem('currentUser', JSON.stringify(visit.user));
    localStorage.setItem('demoCompanyId', String(visit.companyId));
    localStorage.setItem('demoCompanyName', String(visit.companyName));
    localStorage.setItem('demoBrand', String(visit.brand));
    location.replace('/');
  } else if (visit.askAgainMs) setTimeout(() => location.reload(), visit.askAgainMs);
}
