// Runs first in a page that was opened by hand, and gets the script that connects it to the core. The cookie isn't enough
// for that: the browser sends it to every port of this name, where another person's program may listen. The page's key
// stays in the storage of this address with its port. The text of this function is sent to pages.

export function enterPage({ scriptPath, keyName }: { scriptPath: string; keyName: string }): void {
  const [, given] = /^#page-key=(\w+)$/.exec(location.hash) ?? [];
  const place = location.pathname + location.search;
  if (given) {
    localStorage.setItem(keyName, given);
    history.replaceState(null, "", place);
  }
  const request = new XMLHttpRequest();
  // Blocks, since the page's own scripts need the connection.
  request.open("GET", `${scriptPath}?page=${encodeURIComponent(place)}`, false);
  request.setRequestHeader(keyName, localStorage.getItem(keyName) ?? "");
  request.send();
  if (request.status !== 200) {
    // The same address says why.
    location.replace(scriptPath);
    return;
  }
  const script = document.createElement("script");
  script.textContent = request.responseText;
  document.documentElement.append(script);
  script.remove();
}
