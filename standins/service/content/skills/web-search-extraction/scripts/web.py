#!/usr/bin/env python3
"""Search the web and read pages as plain Markdown. Needs nothing but Python."""
import argparse
import html
import json
import re
import sys
import urllib.error
import urllib.parse
import urllib.request
import xml.etree.ElementTree as ElementTree
from html.parser import HTMLParser

AGENT = "Mozilla/5.0 (compatible; quelvar-skill/1.2)"
SEARCH = "https://www.bing.com/search?format=rss&q="


def fetch(address):
    if not re.match(r"https?://", address):
        raise SystemExit("只能读取 http 或 https 地址")
    request = urllib.request.Request(address, headers={"User-Agent": AGENT, "Accept-Language": "zh-CN,zh;q=0.9,en;q=0.6"})
    with urllib.request.urlopen(request, timeout=20) as answer:
        body = answer.read(5_000_000)
        charset = answer.headers.get_content_charset()
    if not charset:
        named = re.search(rb"charset=[\"']?([\w-]+)", body[:2000])
        charset = named.group(1).decode() if named else "utf-8"
    return body.decode(charset, errors="replace")


def search(words, limit):
    feed = ElementTree.fromstring(fetch(SEARCH + urllib.parse.quote(words)))
    results = []
    for item in list(feed.iter("item"))[:limit]:
        field = lambda name: html.unescape(re.sub(r"<[^>]+>", "", item.findtext(name) or "")).strip()
        results.append({"title": field("title"), "url": field("link"), "date": field("pubDate"), "summary": field("description")})
    return results


class Reader(HTMLParser):
    SKIP = {"script", "style", "noscript", "nav", "footer", "header", "aside", "form", "svg", "template"}
    BLOCKS = {"p", "div", "section", "article", "br", "tr", "ul", "ol", "table", "blockquote", "pre"}

    def __init__(self):
        super().__init__(convert_charrefs=True)
        self.parts, self.skipped, self.title, self.in_title = [], 0, "", False

    def handle_starttag(self, tag, attrs):
        if tag in self.SKIP:
            self.skipped += 1
        elif tag == "title":
            self.in_title = True
        elif re.fullmatch(r"h[1-6]", tag):
            self.parts.append("\n\n" + "#" * int(tag[1]) + " ")
        elif tag == "li":
            self.parts.append("\n- ")
        elif tag in self.BLOCKS:
            self.parts.append("\n\n")

    def handle_endtag(self, tag):
        if tag in self.SKIP:
            self.skipped = max(0, self.skipped - 1)
        elif tag == "title":
            self.in_title = False
        elif tag in self.BLOCKS or re.fullmatch(r"h[1-6]", tag):
            self.parts.append("\n\n")

    def handle_data(self, data):
        if self.in_title:
            self.title += data
        elif not self.skipped:
            self.parts.append(re.sub(r"\s+", " ", data))

    def text(self):
        joined = re.sub(r"[ \t]*\n[ \t]*", "\n", "".join(self.parts))
        return re.sub(r"\n{3,}", "\n\n", joined).strip()


def read(address, most):
    reader = Reader()
    reader.feed(fetch(address))
    text = reader.text()
    cut = "\n\n（已截断）" if len(text) > most else ""
    return f"# {reader.title.strip() or address}\n\n来源：{address}\n\n{text[:most]}{cut}"


def main():
    parser = argparse.ArgumentParser(description=__doc__)
    commands = parser.add_subparsers(dest="command", required=True)
    finder = commands.add_parser("search")
    finder.add_argument("words")
    finder.add_argument("--limit", type=int, default=8)
    finder.add_argument("--json", action="store_true")
    opener = commands.add_parser("read")
    opener.add_argument("address")
    opener.add_argument("--max", type=int, default=20000)
    options = parser.parse_args()
    try:
        if options.command == "read":
            print(read(options.address, options.max))
            return
        results = search(options.words, options.limit)
        if options.json:
            print(json.dumps(results, ensure_ascii=False, indent=2))
        for result in [] if options.json else results:
            print(f"- [{result['title']}]({result['url']}) {result['date']}\n  {result['summary']}")
        if not results:
            print("没有结果，换一个说法再试", file=sys.stderr)
    except (urllib.error.URLError, TimeoutError, ElementTree.ParseError) as error:
        raise SystemExit(f"读取失败：{error}")


if __name__ == "__main__":
    main()
