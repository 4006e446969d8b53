// The files of one worker share a browser, and each must find it as a new user would.
localStorage.clear();
sessionStorage.clear();
