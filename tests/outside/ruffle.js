// node ruffle.js FOLDER COUNT: plays N.swf by N.steps, and leaves N.traces and N.png. See support/Ruffle.h.
const fs = require('fs'), http = require('http'), path = require('path');
const puppeteer = require('puppeteer-core');

const [folder, count] = process.argv.slice(2);
const ruffle = path.dirname(require.resolve('@ruffle-rs/ruffle'));
const types = {'.wasm': 'application/wasm', '.js': 'text/javascript', '.swf': 'application/x-shockwave-flash'};
const patience = 60000;
const mostPlayers = 12; // in a page: of more, browsers take the graphics away
const mostTries = 3;
let current = {}; // what plays

const server = http.createServer((request, response) => {
    const name = path.basename(request.url), kind = path.extname(name);
    const file = path.join(kind === '.swf' ? folder : ruffle, name);
    if (types[kind] && fs.existsSync(file))
        response.writeHead(200, {'Content-Type': types[kind]}).end(fs.readFileSync(file));
    else
        response.writeHead(200, {'Content-Type': 'text/html'}).end('<body style="margin: 0"><script src="ruffle.js"></script>');
});

function complain(text) {
    console.log(text);
    process.exitCode = 1;
}

const openPage = page => page.goto(`http://127.0.0.1:${server.address().port}/`);

async function play(page, number) {
    const base = path.join(folder, String(number));
    const [renderer, size, ...steps] = fs.readFileSync(base + '.steps', 'utf8').split('\n');
    const [width, height] = size.split(' ').map(Number);
    await page.setViewport({width, height});

    // A busy browser may take the graphics away while a movie plays. It says nothing, and shows the bare page.
    await page.evaluate(() => document.body.replaceChildren());
    const bare = renderer === 'wgpu-webgl' && await page.screenshot();
    for (let tries = 1;; ++tries) {
        const traces = await follow(page, number, {renderer, width, height, steps});
        const picture = await page.screenshot();
        if (!bare || Buffer.compare(picture, bare) || tries === mostTries) {
            fs.writeFileSync(base + '.png', picture);
            fs.writeFileSync(base + '.traces', traces.map(text => text + '\0').join(''));
            return;
        }
        await openPage(page);
    }
}

async function follow(page, number, {renderer, width, height, steps}) {
    const traces = [];
    current = {number, traces};
    await page.evaluate(async (url, width, height, renderer) => {
        const player = RufflePlayer.newest().createPlayer();
        player.style = `display: block; width: ${width}px; height: ${height}px`;
        document.body.replaceChildren(player);
        await player.ruffle().load({url, autoplay: 'on', unmuteOverlay: 'hidden', splashScreen: false,
                                    preferredRenderer: renderer, logLevel: 'warn'});
        player.ruffle().traceObserver = report;
    }, `${number}.swf`, width, height, renderer);

    const drawn = () => page.evaluate(() => new Promise(go => requestAnimationFrame(() => requestAnimationFrame(go))));
    for (const step of steps) {
        const [verb, ...words] = step.split(' '), word = words.join(' ');
        if (verb === 'wait') {
            for (const end = Date.now() + patience; !traces.includes(word) && Date.now() < end;)
                await new Promise(go => setTimeout(go, 20));
            if (!traces.includes(word)) {
                complain(`${number}: "${word}" never came`);
                break;
            }
        } else if (verb === 'key') {
            await page.keyboard.press(word);
        } else {
            await page.mouse[verb](...words.map(Number));
        }
        await drawn();
    }
    return traces;
}

server.listen(0, '127.0.0.1', async () => {
    const browser = await puppeteer.launch({
        executablePath: '/usr/bin/chromium',
        timeout: patience,
        args: ['--autoplay-policy=no-user-gesture-required', '--force-color-profile=srgb',
               '--enable-unsafe-swiftshader', // WebGL without a graphics card
               ...(process.getuid() === 0 ? ['--no-sandbox'] : [])]
    });
    try {
        const page = await browser.newPage();
        page.on('console', line => /WARN|ERROR/.test(line.text()) && complain(`${current.number}: ${line.text()}`));
        page.on('pageerror', error => complain(`${current.number}: ${error}`));
        await page.exposeFunction('report', text => current.traces.push(text));
        for (let number = 0; number < count; ++number) {
            if (number % mostPlayers === 0) // many in one page, since each new one compiles the player again
                await openPage(page);
            await play(page, number);
        }
    } finally {
        await browser.close();
        server.close();
    }
});
